/* Quillmarch: document-image processing for production scanners. The whole public interface; also plain C.
 *
 * An image export takes the page, the address through which it hands back its result, the record NIDATA that
 * describes both, and the address of a status. It returns 0 or one of the ERR_ codes. Result buffers belong to the
 * caller, who gives them back with FreeMemory; also after a failure, if a late step failed and *pDes holds the page of
 * the step before. Any thread may call that has 256 KB of stack to spare.
 *
 * Begin with a record of zeros, and fill InImage and the fields of OutImage that the export names. An export describes
 * its result in OutImage: before the next step on that result, fill InImage anew from there. pStatus may be null unless
 * an export says otherwise; pass null for pReserved and pUnused likewise. docs/driver.md follows a sheet call by call,
 * and docs/settings.md lists the settings. */
#ifndef QUILLMARCH_H
#define QUILLMARCH_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#define QM_API extern "C" __attribute__((visibility("default")))
#else
#define QM_API extern
#endif

/* Results */
#define ERR_FAILURE (-4000)            /* the work failed, or the calls came in the wrong order */
#define ERR_LOWMEMORY (-4001)          /* no memory, or a size beyond what a block can have */
#define ERR_NOTSUPPORT (-4002)         /* the export does not take this kind of page or request */
#define ERR_BADVALUE (-4003)           /* a field or an argument is wrong; the status tells of what kind */
#define ERR_EXCEPTION (-4004)          /* a fault was caught, mostly from a buffer shorter than the record says */
#define ERR_ENGINE (-4005)             /* an engine or a data file failed, or there was nothing to return */
#define ERR_ILLEGALINPUTBUFFER (-4007) /* a buffer that is needed is null or unusable */
#define ERR_LOADLIBRARY (-4008)        /* an outside library or a template file failed to load */

/* Status: what went wrong, or what was found. Some exports give a count there, which is never negative. */
#define SS_BWPAGE (-1001)             /* the page needs no colour */
#define SS_COLORPAGE (-1002)          /* the page needs colour */
#define SS_BLANKPAGE (-1003)          /* the page is blank; from a crop: this front comes out with its rear */
#define SS_COLORONLY (-1004)          /* the export takes colour pages only */
#define SS_BADSCANMODE (-1006)        /* the scan mode, or a mode of the request, does not suit the export */
#define SS_ILLEGALDATA (-1007)        /* a value is out of range; with result 0: a damaged JPEG stream gave a picture */
#define SS_BITSUNSUPPORTED (-1008)    /* the export does not take this depth */
#define SS_NOTFOUND (-1009)           /* no such waiting page, scanner model or form description */
#define SS_ORIENTATIONFAILED (-1010)  /* the outside orientation engine refused the page */
#define SS_CONVERSIONFAILED (-1011)   /* no gray or black-and-white page was made; from lThreshold with result 0 */
#define SS_LOWMEMORY (-1012)          /* no memory */
#define SS_BADRECORD (-1013)          /* pNi, or another record or value that is needed, is null */
#define SS_FUNCTIONUNSPPORTED (-1014) /* the export cannot do what is asked with this page */
#define SS_MODULEFAILED (-1015)       /* the work itself failed; the result tells how */
#define SS_ILLEGALINPUTBUFFER (-1018) /* comes with ERR_ILLEGALINPUTBUFFER */
#define SS_ORIENTATION0 (-1019)       /* the print stood upright */
#define SS_ORIENTATION270 (-1020)     /* it lay turned clockwise by 270 degrees */
#define SS_ORIENTATION180 (-1021)     /* it lay upside down */
#define SS_ORIENTATION90 (-1022)      /* it lay turned clockwise by 90 degrees */
#define SS_MOREDOCUMENTS (-1023)      /* there are more documents than records for them */
#define SS_NOTHINGFOUND (-1024)       /* mostly with result 0: nothing to go by, or too small a page to look at */
#define SS_PATCH1 (-1025)             /* patch code WWnn (see PatchCode) */
#define SS_PATCH2 (-1026)             /* patch code WnnW */
#define SS_PATCH3 (-1027)             /* patch code WnWn */
#define SS_PATCH4 (-1028)             /* patch code nWWn */
#define SS_PATCH5 (-1029)             /* patch code nWnW */
#define SS_PATCH6 (-1030)             /* patch code nnWW */
#define SS_PATCH7 (-1031)             /* patch code WWWn */
#define SS_PATCH8 (-1032)             /* patch code WWnW */
#define SS_PATCH9 (-1033)             /* patch code WnWW */
#define SS_PATCH10 (-1034)            /* patch code nWWW */
#define SS_NOPAGEFINISHED (-1036)     /* more pages or strips follow: call again */
#define SS_TAIWANIDCARDFRONT (-1038)  /* the front of an identity card was cut out */
#define SS_TAIWANIDCARDREAR (-1039)   /* its rear was */
#define SS_OMRTEMPLATEFAILED (-1040)  /* the description of a form cannot be opened */
#define SS_DOCTYPE_1 (-1041)          /* text on a mostly dark page */
#define SS_DOCTYPE_2 (-1042)          /* a photo */
#define SS_DOCTYPE_MIXED (-1043)      /* text and pictures, or a card */
#define SS_KODAKPATCH1 (-1044)        /* patch code WWnn in wider bars */
#define SS_KODAKPATCH2 (-1045)        /* patch code WnnW in wider bars */
#define SS_KODAKPATCH3 (-1046)        /* patch code WnWn in wider bars */
#define SS_KODAKPATCH4 (-1047)        /* patch code nWWn in wider bars */
#define SS_KODAKPATCHT (-1048)        /* patch code nWnW in wider bars */
#define SS_KODAKPATCH6 (-1049)        /* patch code nnWW in wider bars */
#define SS_DOGEAR (-1050)             /* a corner is folded over */

/* InImage.ScanType */
#define FLATBED 0     /* note that this is what a record of zeros says */
#define SIMPLEX 1     /* fed sheets, fronts only */
#define DUPLEX 2      /* fed sheets, front and rear in turn; see InImage.CurPages */
#define SIMPLEXREAR 3 /* fed sheets, rears only */

/* InImage.ScanMode and OutImage.OutMode, low 7 bits. Black and white has 8 pixels a byte, the leftmost in the highest
 * bit, 1 for white. */
#define BWIMAGE 1
#define GRAYIMAGE 2
#define COLORIMAGE 4      /* red, green, blue */
#define COLORIMAGE_RGBX 8 /* red, green, blue, a fourth byte */
#define COLORIMAGE_XRGB 16
#define JPEGACCESS 0x80 /* the buffer holds a JPEG stream */

/* OutImage.BW.Mode */
#define BWMODE_FIXED 0     /* one level, BW.Threshold; lThreshold takes it for BWMODE_DYNAMIC */
#define BWMODE_DYNAMIC 1   /* the usual: a threshold for each small block at an edge of the print */
#define BWMODE_DYNAMIC2 10 /* a second method: one for each patch of print, and lone dark pixels are removed */

/* OutImage.BW.Compression */
#define BWCOMPRESSION_NONE 0   /* rows */
#define BWCOMPRESSION_G4TIFF 1 /* a whole TIFF file in Group 4 */
#define BWCOMPRESSION_G4RAW 2  /* the Group 4 stream alone */

#pragma pack(push, 1)

/* The source. Reserved fields, here and below, stay 0. */
typedef struct NIINIMAGE {
    uint8_t ScanType;     /* FLATBED, SIMPLEX, DUPLEX or SIMPLEXREAR */
    uint8_t ScanMode;     /* BWIMAGE, GRAYIMAGE or a COLORIMAGE */
    uint8_t BitsPerPixel; /* 1, 8, 24 or 32, to fit ScanMode */
    uint8_t Channels;     /* 1, 3 or 4, likewise */
    uint16_t x, y;        /* where the region starts: pixels into the line, lines into the buffer. Usually 0; only
                           * exports that speak of a region read them, and for the others the page begins at pSrc */
    uint32_t Pixel, Line; /* width and height of the region, in pixels */
    uint16_t CurPages;    /* page counter, from 1 in each job; duplex: odd front, even rear */
    uint16_t Reserved1;
    uint16_t XRes, YRes;   /* dots per inch, usually 200 or 300 */
    uint32_t BytesPerLine; /* from one line to the next, padding included */
    uint8_t Reserved2;
    uint8_t BackgroundColor; /* level of the backing behind the page, 0 (black) to 255; some exports write it */
    uint8_t Reserved3[4];
    uint8_t BackgroundType; /* BACKING_ bits, usually 0 */
    uint8_t Reserved4;
} NIINIMAGE;

/* How a black-and-white result is made. Levels run from 0 (black) to 255. */
typedef struct NIBWOUTPUT {
    uint8_t Mode;            /* a BWMODE_ */
    uint8_t AdvDrop;         /* ADVDROP_ bits */
    uint8_t ColorFilter;     /* 0 luminance, 1 red, 2 green, 3 blue, 4 the drop colour below */
    uint8_t DropThreshold;   /* see AdvColorDrop and AdvColorDrop2; usually 10 */
    uint16_t BytesPerLine;   /* of the result, best (Pixel + 7) / 8; 0: chosen and written back */
    uint8_t BackgroundColor; /* the fill colour: white from 128 on */
    uint8_t Threshold;       /* the level of BWMODE_FIXED, usually 128 */
    uint8_t Sensitivity;     /* of the dynamic threshold: the least contrast of print, 1 to 127 levels. Less keeps
                              * fainter print, and near 5 the grain too. 0 takes the scanner model's, usually 20 */
    uint8_t Reserved[19];
    uint8_t Compression;                                       /* a BWCOMPRESSION_ */
    uint8_t RDropValue, GDropValue, BDropValue, DropTolerance; /* the drop colour, give or take degrees of hue */
    uint8_t G4SizeHighByte, G4SizeMedianByte, G4SizeLowByte;   /* written: bytes of the Group 4 output */
} NIBWOUTPUT;

/* How a gray result is made. */
typedef struct NIGRAYOUTPUT {
    uint8_t Mode;            /* a GRAYMODE_ */
    uint8_t AdvDrop;         /* ADVDROP_ bits */
    uint8_t ColorFilter;     /* a COLORFILTER_ */
    uint8_t DropThreshold;   /* see AdvColorDrop and AdvColorDrop2; usually 10 */
    uint8_t BackgroundLevel; /* from this level on the result is white; usually 230 */
    uint8_t BackgroundColor; /* the fill colour, usually 255 */
    uint8_t Compression;     /* 0 or JPEGCOMPRESSION */
    uint8_t Reserved1[9];
    uint8_t JPEGQuality;                                       /* a step from 0 to 15, usually 11 */
    uint8_t RDropValue, GDropValue, BDropValue, DropTolerance; /* the drop colour, give or take degrees of hue */
    uint8_t Reserved2[13];
} NIGRAYOUTPUT;

/* How a colour result is made. */
typedef struct NICOLOROUTPUT {
    uint8_t BackgroundColorR, BackgroundColorG, BackgroundColorB; /* the fill colour, usually 255 each */
    uint8_t AdvDrop;                                              /* ADVDROP_ bits */
    uint8_t ColorFilter;                                          /* a COLORFILTER_ */
    uint8_t Reserved1[33];
    uint8_t Compression;   /* 0 or JPEGCOMPRESSION */
    uint8_t JPEGQuality;   /* a step from 0 to 15, usually 11, plus a JPEGSAMPLING_ */
    uint8_t DropThreshold; /* see AdvColorDrop2; usually 10 */
    uint8_t Reserved2;
} NICOLOROUTPUT;

typedef struct NIBANDS {
    uint16_t Left, Top, Right, Bottom; /* pixels */
} NIBANDS;

typedef struct NIADJUSTMENT {
    int16_t Left, Top, Right, Bottom; /* pixels; positive widens */
} NIADJUSTMENT;

/* What is asked for, and what has come out. The constants of a field stand with the export that reads it. */
typedef struct NIOUTIMAGE {
    uint16_t OutMode;    /* the kind of result, in the bits of ScanMode; usually the same */
    uint8_t ACThreshold; /* AutoColorDetection: 1 to 99; 0 takes the scanner model's, usually 37 */
    uint16_t Option;     /* has no effect */
    NIBWOUTPUT BW;
    NIGRAYOUTPUT Gray;
    NICOLOROUTPUT Color;
    uint8_t Merge2Side; /* MERGE_ bits; 0 leaves the sides apart */
    uint8_t Reserved1;
    uint8_t AutoCrop;                 /* AUTOCROP_ bits, usually AUTOCROP_CROP */
    uint8_t Rotate;                   /* a ROTATE_, usually ROTATE_DESKEW */
    uint32_t ImageWidth, ImageHeight; /* written: pixels of the result; read with AUTOCROP_FIXED_SIZE */
    uint32_t RefBlankSize;            /* BlankPageDetection: bytes of Group 4; usually 0, to go by BlankThreshold */
    uint8_t Reserved2;
    uint8_t BlankThreshold; /* BlankPageDetection: 0 to 100, usually 50 */
    uint8_t Reserved3;
    uint8_t InternalUse;      /* JPEG image id, 0 at first; the caller keeps it between strips */
    uint8_t BackgroundSmooth; /* BGP bits, such as BGPFILLMAIN | BGPDOCTYPETEXT */
    uint8_t Filter;           /* 1 blur, 2 sharpen, 3 unsharp mask */
    uint8_t Mask;             /* strength: 0 to 15 for DoFilter; 0 to 5 for BackgroundProcess, usually 3 */
    uint8_t EdgeCleanup;      /* EDGE_ bits, usually EDGE_AUTOMODE */
    NIBANDS Edge;             /* how deep edges are cleaned, usually a millimetre's pixels */
    NIADJUSTMENT AdjCrop;     /* added round a cropped document, usually 0 */
    uint8_t DespeckleMode, DespeckleSize, DespeckleLimit; /* usually 1; a reach and a count in pixels, say 2 and 2 */
    uint8_t AOMode;                                       /* an AOMODE_, usually AOMODE_QUICK */
    NIBANDS AOArea;                                       /* for the modes with an area */
    uint16_t JpegStripStart, JpegStripLines;              /* JpegDecoder: lines; 0 for the whole picture */
    uint8_t LineTypeBeRemoved;                            /* 1 all, 2 horizontal, 3 vertical */
    int16_t LinePixelLengthIn300dpi;                      /* the shortest line to remove, in 1/300 inch; usually -1 */
    uint8_t BadPixelRemoval;                              /* BADPIXELS_ bits */
    uint8_t ContFormPaper;                                /* a FORMPAPER_CUT_, or 0 */
    int8_t EdgeAutoModeFactor;                            /* how much counts as a dark border: -10 to 10, usually 0 */
    uint8_t HoleSensitiveLevel;                           /* PunchHoleRemoval: 1 to 21; 0 is the usual 17 */
    uint8_t DetectDogEar;                                 /* DOGEAR_ bits, and a length of 1 to 15 */
    uint8_t Reserved4[24];
} NIOUTIMAGE;

/* For those who write bindings: no record of this header has padding, and sizeof(NIDATA) is 269. InImage begins at
 * byte 28 and OutImage at byte 64. */
typedef struct NIDATA {
    uint8_t Reserved[4];
    char Model[24]; /* product id and vendor id, four hexadecimal digits each; names a section of the settings */
    NIINIMAGE InImage;
    NIOUTIMAGE OutImage;
} NIDATA;

/* A colour for AdvColorDrop3 to drop. */
typedef struct CustomColor {
    uint8_t Drop_R, Drop_G, Drop_B;
    uint8_t Tolerance;       /* 0 to 100 */
    uint8_t BackgroundLevel; /* the gray that its pixels get, usually 255 */
    uint8_t Reserved[64];
} CustomColor;

typedef struct CustomColorStructure {
    CustomColor *DropColor;
    uint8_t DropNum; /* how many; three are used at most */
} CustomColorStructure;

typedef struct MagnificationParameters {
    uint16_t Algorithm; /* 1 the document feeder, 2 the flatbed */
    uint16_t Reserved;
    uint16_t Resolution; /* dots per inch of the page; chooses the calibration */
    uint16_t ImageSide;  /* only for the log */
} MagnificationParameters;

typedef struct ProofreadParameters {
    uint8_t Reserved1[8];
    uint8_t ChartType; /* 1 or 2, which differ in where the first crossing of the grid lies */
    uint8_t Reserved2[2];
    uint16_t Resolution; /* dots per inch of the scan */
} ProofreadParameters;

/* What the crop exports tell about a sheet. */
typedef struct DocInfo {
    float SkewAngle;    /* degrees; positive for a sheet that lay turned clockwise */
    uint16_t BadPixels; /* columns of the sensor that were found bad */
} DocInfo;

#pragma pack(pop)

/* A caller's own allocator. */
typedef void *(*QMAllocateFunction)(size_t nSize);
typedef void (*QMFreeFunction)(void *pBlock);
typedef void *(*QMReallocateFunction)(void *pBlock, size_t nSize);
typedef size_t (*QMBlockSizeFunction)(void *pBlock);

/* ---- The library ---- */

/* Start and end. Calls are counted: the first InitializeLib starts the library, the last TerminateLib ends it.
 * The three starts do the same: reserved arguments are not read, and *punResult, unless null, becomes 0. They return 0
 * or ERR_LOWMEMORY. The end drops runs, streams and waiting pages; results that were handed out stay the caller's. */
QM_API int32_t InitializeLib(const char *szReserved);
QM_API int32_t InitializeLibEx(const char *szReserved, uint32_t *punResult);
QM_API int32_t InitializeLibEx2(const char *szReserved, void *pReserved, int32_t nReserved1, int32_t nReserved2,
                                uint32_t *punResult);
/* Let the calls on other threads end before the last: one that overlaps it may fail, or work without the engines. */
QM_API int32_t TerminateLib(void);

/* The library's memory, results included, comes from these functions from now on. Call it before InitializeLib or after
 * TerminateLib. 1 when they are taken. Four nulls bring the library's own heap back; with only some of the four,
 * nothing can be allocated until the next call. Both give 0. */
QM_API int32_t SetAllocFunctions(QMAllocateFunction pfnAllocate, QMFreeFunction pfnFree,
                                 QMReallocateFunction pfnReallocate, QMBlockSizeFunction pfnBlockSize);

/* The folder in which Quillmarch.ini is looked for first. Call it before InitializeLib. */
QM_API void SetQuillmarchINIPath(const char *szFolder);

/* Does nothing on this system. */
QM_API void SetAndroidAssetManager(void);

/* Switches the log on, or off with 0: 3 logs the calls, 0x80000003 nearly everything, and 0x40000000 on top of either
 * saves the images too. szFolder takes them; null leaves the folder as it is. DEBUGLEVEL and DEBUGPATH in
 * Quillmarch.ini take their place when the library starts. 0 or ERR_LOWMEMORY. */
QM_API int32_t SetDebugMode(uint32_t unDebugLevel, const char *szFolder);

/* Loads the tuning values of the model szID (as in NIDATA.Model) from szDataFile or, with null, from quillmarch.dat in
 * the library's folder. Call it after InitializeLib, which puts the built-in values in force, as a null szID and any
 * failure do. Always 0; the status is SS_NOTFOUND for an unknown model and SS_MODULEFAILED without such a file. */
QM_API int32_t IdentifyProductSetting(const char *szID, const char *szDataFile, int32_t *pStatus);

/* Writes the version, such as "1.4.4.0", into nSize bytes. Returns the length written, or ERR_BADVALUE; the text ends
 * in a zero only when there is room for it. */
QM_API int32_t GetQuillmarchVersion(int32_t nSize, char *szVersion);

/* Gives back a buffer that the library handed out. Always 0. Any other address is left alone, or goes to the
 * caller's allocator while one is installed.
 *
 * Large blocks of the library's own heap, results and work memory alike, are kept for the next page by the thread that
 * frees them: 256 MB at most for each of up to eight threads, of the sizes used last. They go back to the system with
 * the last TerminateLib, and when there is no memory for a new large block. */
QM_API int32_t FreeMemory(void *pBlock);

/* ---- Black and white ---- */

/* Turns a gray or colour page into black and white by a threshold that follows paper and print; OutImage.BW tells how,
 * and bit 0 of OutImage.OutMode must be set. *pDes is a page supplied by the caller: OutImage.BW.BytesPerLine (0 stands
 * for Pixel / 8) times InImage.Line bytes. With OutImage.BW.Compression a new block with the Group 4 result takes its
 * place; the old one is freed if it came from the library. While SetAllocFunctions is in force, a page from elsewhere
 * must come from that allocator, and goes back to it. *pDes may be pSrc.
 * Takes 8 or 24 bits from pSrc on, and reads InImage.XRes and, of OutImage.BW, Mode, Sensitivity and ColorFilter. The
 * threshold is always dynamic: BWMODE_FIXED and BW.Threshold are ignored. BWMODE_DYNAMIC2 is worth a try where the
 * usual method leaves specks; print lighter than 128 it keeps by its edges at most.
 * Writes OutImage.ImageWidth, which is 8 times BW.BytesPerLine, ImageHeight, and for Group 4 the three BW.G4Size bytes.
 * InImage.BackgroundColor is overwritten with what the method took for the backing, on a cropped page perhaps the
 * paper's level: set it anew before the next step. */
QM_API int32_t lThreshold(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Straightening and cropping ---- */

/* OutImage.AutoCrop */
#define AUTOCROP_CROP 0x01
#define AUTOCROP_WITHIN_IMAGE 0x02     /* with ROTATE_NONE: the result does not reach beyond the scan */
#define AUTOCROP_FIXED_SIZE 0x04       /* the sheet comes centred at the top of OutImage.ImageWidth x ImageHeight */
#define AUTOCROP_NO_A5_SHEET 0x08      /* a carrier sheet that seems to end 6.2 inches below its pattern goes on */
#define AUTOCROP_NO_CARRIER_SHEET 0x10 /* the scan shows a bare sheet: no carrier sheet is looked for */
#define AUTOCROP_SIDES_APART 0x40      /* duplex: without it the rear is cut and turned as the front's mirror image */
#define AUTOCROP_NOT_TOP_ALIGNED 0x80  /* the document need not touch the pattern of its carrier sheet */

/* OutImage.Rotate */
#define ROTATE_NONE 0
#define ROTATE_DESKEW 1
#define ROTATE_DESKEW_BY_PRINT 2 /* straight, and turned so that the print stands upright; see OutImage.AOMode */
#define ROTATE_DESKEW_90 3       /* straight, and turned clockwise; on a FLATBED not straight, and the other way */
#define ROTATE_DESKEW_270 4
#define ROTATE_DESKEW_180 5
#define ROTATE_BY_PRINT 6

/* InImage.BackgroundType. The first two count where InImage.BackgroundColor is below 64, or 240 and more. */
#define BACKING_USERDEFINED 0x01 /* that level is trusted more than a measurement far from it */
#define BACKING_NONUNIFORMBLACK 0x02
#define BACKING_BOTTOMONLY 0x04 /* sheets begin in the first row of the scan: the backing shows below them */
#define BACKING_NONUNIFORM 0x08 /* its level and colour are no guide, for this page and all later ones */

/* OutImage.BadPixelRemoval. It is read with the first page that the process crops. */
#define BADPIXELS_FILL 0x01     /* columns of dead sensor elements are filled from their neighbours */
#define BADPIXELS_ADAPTIVE 0x02 /* a stricter search for them */

/* Finds the sheet on a gray or colour scan of at least 50 dots per inch and hands it back as OutImage.AutoCrop and
 * Rotate ask, widened by OutImage.AdjCrop. With EDGE_AUTOMODE in OutImage.EdgeCleanup its dark borders are painted
 * over, as deep as OutImage.Edge; with EDGE_TAIWANIDCARD a card is cut from its pouch, and the status names its side.
 * What lies outside the scan gets OutImage.Gray.BackgroundColor or Color.BackgroundColorR, G and B. A scan on which no
 * sheet is found comes back whole. For a FLATBED scan see "Several documents on a flatbed" below.
 * On a white backing an edge of the paper may be too faint to be found, and THE CUT CAN THEN GO THROUGH PRINT, with
 * result 0. The setting BackgroundLumDiffStep=-24 makes fainter edges count; try it on the scanner's own pages.
 * The crop settings are read once in a process, for the Model of its first page; TerminateLib does not change that.
 * The result is packed, in the size that OutImage.ImageWidth and ImageHeight tell afterwards; gray stays gray, colour
 * gets the layout of OutImage.OutMode. Its size is known beforehand only with AUTOCROP_FIXED_SIZE: it may be larger
 * than the scan, and than DeskewCropCont tells for the same page. So let *pDes be null for a new block, a block of the
 * library, which grows as it must, or pSrc. Other memory must hold the result; nothing is written behind that.
 * pDocInfo may be null; its angle is positive for a sheet that lay turned clockwise.
 * Pages whose InImage.CurPages counts up make a run, whose backing is measured on its first sheet. A failure ends the
 * run. A DUPLEX rear mirrors its front only when that was the page before it, with a CurPages of one less; any other
 * is cropped by itself. There is one run for the whole process: calls of several threads take turns, but their pages
 * join or restart the same run.
 * Without AUTOCROP_NO_CARRIER_SHEET a document in a carrier sheet, a clear sleeve with a pattern along its top, comes
 * out without it. The setting CarrierSheetType names the types that are looked for, as the sum of the bits of 1 (type
 * 1, also with 0), 2 (type 2), 5 (type 3), 8 (type 4), 17 (type 5) and 32 (type 6). A bare sheet then comes out within
 * a few pixels of what that bit gives, but a scan that comes back whole is not turned; where that is for want of a
 * sheet, DeskewCropCont says SS_NOTHINGFOUND. With MERGE_SIDES in OutImage.Merge2Side the two sides of a DUPLEX carrier
 * sheet, which must have one format, come out as one image with the rear: the front gives SS_BLANKPAGE, no image and
 * the size 0, also in place of a fixed one. They are turned only with MERGE_TURN_EACH_SIDE. Bare sheets stay apart. */
QM_API int32_t DeskewCrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus);

/* The same in two calls, for a sheet feeder whose pages follow one another in one stream of lines. This one analyses a
 * page and writes the size to expect, pDocInfo, and how many of the following lines the lowest corner of the sheet
 * reaches into. It does not touch *pDes. pNi and plSrcRequestLines must never be null, also not to end the run, which
 * null for both pSrc and pDes does. A failure ends it too.
 * One analysed page waits at a time. So each analysis must be followed by its own read-out, with no other crop between
 * them, from whichever thread: the library does not hold other threads off for the pair. */
QM_API int32_t DeskewCropCont(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus,
                              int32_t *plSrcRequestLines);

/* Hands out the page analysed last, once; pSrc and the record are those of that call. pSrcRequest holds the following
 * lines, as wide and as far apart as those of the page, or is null. They are kept as the beginning of the side's next
 * page, which therefore starts after them. lSrcRequestLines counts them: as many as were asked for, or fewer where the
 * stream has ended. *pDes is as for DeskewCrop. The result is no larger than the record then says. */
QM_API int32_t GetDeskewCropContImage(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pSrcRequest,
                                      int32_t *pStatus, int32_t lSrcRequestLines);

/* DeskewCrop of an identity card: of both sides of a duplex scan, which share the record and come out in one size, or
 * of one side, for which the status says SS_TAIWANIDCARDFRONT or SS_TAIWANIDCARDREAR. OutImage.EdgeCleanup should have
 * EDGE_TAIWANIDCARD. After a failure no new block is left in *pDes1 or *pDes2. */
QM_API int32_t TaiwanIDCard(const uint8_t *pSrc1, const uint8_t *pSrc2, uint8_t **pDes1, uint8_t **pDes2, NIDATA *pNi,
                            void *pReserved, int32_t *pStatus);

/* ---- Several documents on a flatbed ---- */

/* OutImage.AutoCrop of a FLATBED scan. Unless the first is set and the second clear, all that lies on the glass is one
 * document. */
#define AUTOCROP_SEVERAL_DOCUMENTS 0x80
#define AUTOCROP_ONE_DOCUMENT 0x20

/* DeskewCrop with InImage.ScanType FLATBED takes the region of a GRAYIMAGE of 8 bits or a COLORIMAGE of 24, else the
 * status is SS_BITSUNSUPPORTED. It finds up to 254 documents that are lighter than the backing and lie half an inch
 * apart; nearer ones may be joined, and the outer 2 mm of the scan are not searched. InImage.BackgroundColor is the
 * level of the backing: up to 60 for a black one, which is written back as 0, or some 80 to 130 for a gray one. Above
 * 150, and for a resolution of 0, the result is ERR_NOTSUPPORT. A scan whose documents cannot be told from the backing
 * comes back whole, and pDocInfo stays as it is; otherwise its SkewAngle is written, and never BadPixels.
 *   OutImage.Rotate           with any bit in AutoCrop                     with an AutoCrop of 0
 *   ROTATE_NONE               the upright box round each document          the document, straight and cropped
 *   ROTATE_DESKEW             each document, straight and cropped          the whole scan, straight
 *   ROTATE_DESKEW_BY_PRINT    as ROTATE_DESKEW, with the print upright     likewise
 *   ROTATE_DESKEW_90 to _180  each box, turned counter-clockwise           the whole scan, turned counter-clockwise
 *   any other                 each document, straight and cropped          likewise
 * AdjCrop (pixels of the scan), AUTOCROP_FIXED_SIZE, the fill colour and OutMode count as for a sheet. With
 * EDGE_AUTOMODE or EDGE_TAIWANIDCARD each document goes through EdgeCleanup, with an EdgeAutoModeFactor of 0.
 * The first document always comes in a new block, which takes the place of *pDes; a block of the library that stood
 * there is freed, also if it is the scan. The status tells how many more wait for GetMultipleImage. They wait in one
 * place for all threads, until the next flatbed scan is cropped or measured or the library ends. */

/* ---- Two sides in one image ---- */

/* OutImage.Merge2Side. The first side is the front, or the rear where a carrier sheet lay the other way round. */
#define MERGE_SIDES 0x01          /* the first side to the left of the second */
#define MERGE_REAR_90 0x02        /* Merge2Side only: the rear is turned clockwise before it is joined */
#define MERGE_REAR_270 0x04
#define MERGE_REAR_180 0x06
#define MERGE_FIXED_ORDER 0x08    /* the front is first, however the carrier sheet lay */
#define MERGE_REAR_FIRST 0x10     /* with MERGE_FIXED_ORDER: the rear is */
#define MERGE_TURN_EACH_SIDE 0x20 /* OutImage.Rotate turns the sides and not the whole image; includes MERGE_NO_FLIP */
#define MERGE_NO_FLIP 0x40        /* with MERGE_VERTICAL: neither side is upside down */
#define MERGE_VERTICAL 0x80       /* the first above the second. Merge2Side sets the second upside down, as when a sheet
                                   * is unfolded along its bottom edge; the crop exports do that to the first. */

/* Crops the front (pSrc) and the rear (pSrc2) of a DUPLEX sheet, in a carrier sheet or bare, and joins them as
 * OutImage.Merge2Side asks, which must have MERGE_SIDES: the halves of a folded A3 page, or both sides of a card. The
 * record describes both sides, gray or colour, with InImage.x and y 0, and asks as it does of DeskewCrop. Unless it
 * asks for both AUTOCROP_CROP and straightening, the backing is painted over. The shorter side is widened to the other
 * by up to two inches of its scan, and then padded in the background colour, which is white for 32 bits. With
 * MERGE_TURN_EACH_SIDE a fixed angle turns the front alone, and a turn by the print each side by its own.
 * The result is packed, and OutImage.ImageWidth and ImageHeight tell its size; *pDes is as for DeskewCrop, and is best
 * null. InImage.CurPages of 2 or less begins a run, and OutImage.BadPixelRemoval is read then. A failure ends the run,
 * and so does a call with null for all three buffers. ERR_BADVALUE: black and white, or no MERGE_SIDES; ERR_NOTSUPPORT:
 * another scan type, a region, or less than 50 dots per inch. It waits for other crops, as they do for it. */
QM_API int32_t Merge2Side(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pSrc2, int32_t *pStatus);

/* ---- Angle and size without an image ---- */

#pragma pack(push, 1)

/* Where a document lies. */
typedef struct DocPlace {
    int32_t Index;         /* 0, 1, 2 ... */
    int32_t Width, Height; /* pixels of the straightened document, with OutImage.AdjCrop */
    int32_t x, y;          /* its top left corner, in pixels of the buffer and not of the region */
    int32_t Angle;         /* 1/128 degree; positive for a document that lies turned clockwise */
} DocPlace;

/* Some lines of a scan that comes in several buffers, one below the other. */
typedef struct MULTIBANDIMAGE {
    uint8_t *pBand; /* the lines are InImage.BytesPerLine apart */
    uint32_t unLines;
    uint8_t abyReserved[64];
} MULTIBANDIMAGE;

#pragma pack(pop)

#define DOCPLACE_IDCARD 1 /* in the first Index before the call: the flatbed holds an identity card; it is cleared */

/* Measures the documents that DeskewCrop would find on a FLATBED scan, by InImage and OutImage.AutoCrop and AdjCrop;
 * here the backing may also be white (InImage.BackgroundColor of 200 and more).
 * *pDes is memory of the caller for *plMaxPagesBufferIn records, at least 1; set the first Index to 0 or
 * DOCPLACE_IDCARD. The status is the number of documents, or SS_MOREDOCUMENTS, with result 0, when all records are
 * filled and there are more. Where none is found, the one record describes the whole region. Documents that waited for
 * GetMultipleImage are dropped. Any number of threads may measure flatbeds at once.
 * A fed sheet is one document, measured on its own as the first page of a run: within its carrier sheet, unless
 * AutoCrop has AUTOCROP_NO_CARRIER_SHEET. The call waits for the crop engine and ends the run in hand. While that run
 * has both a front and a rear, as after Merge2Side, the first call fails with ERR_FAILURE and SS_ILLEGALDATA: end the
 * run first. The settings are read once a process.
 * With bit 28 of the debug level, a flatbed's records, pNi and THE SCAN ITSELF are sent, once for each document, to
 * the server UPLOADHOST of the settings file; without that setting nothing is sent. */
QM_API int32_t DeskewCropOnlyDetectAngle(const uint8_t *pSrc, DocPlace **pDes, NIDATA *pNi,
                                         const int32_t *plMaxPagesBufferIn, int32_t *pStatus);

/* The same for a scan in 1 to 30 bands, which the record describes as one image; lines below its region are left out.
 * ERR_ILLEGALINPUTBUFFER for a band that is null or empty, and for too few lines. The scan is never uploaded.
 * For a fed sheet there may be more bands, and OutImage.AdjCrop does not count. */
QM_API int32_t DeskewCropOnlyDetectAngle_MB(int32_t lBands, const MULTIBANDIMAGE *pBands, DocPlace **pDes, NIDATA *pNi,
                                            const int32_t *plMaxPagesBufferIn, int32_t *pStatus);

/* ---- Another backing ---- */

/* Paints the backing round the documents of a gray or colour region in OutImage.Gray.BackgroundColor, or
 * Color.BackgroundColorR, G and B. The result is packed, in the size written to OutImage.ImageWidth and ImageHeight
 * and the layout that DeskewCrop would give it.
 * A fed sheet is also cropped and turned, just as by DeskewCrop: with its fields, its *pDes and pDocInfo, in its run
 * and one page at a time.
 * A FLATBED scan, of 8 or 24 bits, keeps its size, and its documents stay where they lie; they are found as by
 * DeskewCrop, with the margins and the gap of the scanner model. With AUTOCROP_FIXED_SIZE the result holds the box of
 * the first. From an InImage.BackgroundColor of 128 on the result is ERR_NOTSUPPORT. *pDes is null for a new block, a
 * block that grows where it must, pSrc, or other memory that is large enough. pDocInfo is not written, documents that
 * wait for GetMultipleImage stay, and any number of threads may call at once. */
QM_API int32_t SwitchBackground(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus);

/* ---- Fan-fold paper ---- */

/* OutImage.ContFormPaper: what is sought near the end of a page; any other value seeks nothing. The setting CFPCutMode,
 * 0 to 2, takes its place. */
#define FORMPAPER_CUT_AT_GAP 1         /* rows without print */
#define FORMPAPER_CUT_AT_PERFORATION 2 /* a dotted line across the paper */

/* Cuts endless paper into pages. Each call takes one strip, the region of a gray or colour image of 50 dpi or more and
 * at least an inch wide, and gives at most one page, so strips should be shorter than a page. Front and rear are two
 * streams, told apart by InImage.ScanType and CurPages. Each keeps the width and resolution of its first strip; one of
 * another format is an error. Calls from several threads take turns.
 * fPaperLength is the length of a page, 1 to 20 inches (usually 11 or 12). lHolesNum counts its sprocket holes along
 * one margin, 5 to 49 (usually two to the inch; the page must have 2.5 inches); with any other number none are sought.
 * A page ends at the cut that OutImage.ContFormPaper asks for, else between two holes; with neither, all rows that have
 * come in make one page. fOverlappedT and fOverlappedB, 0 to 1 inch, are repeated from the pages before and after.
 * AUTOCROP_CROP in OutImage.AutoCrop cuts the backing off left and right. Nothing is straightened.
 * The backing is measured above the first page. Until then it has the level InImage.BackgroundColor, give or take 16,
 * or what the settings CFPBackgroundLumFront and CFPBackgroundLumDiffFront (8 to 127), or ...Rear, say. The settings
 * are read once in a process.
 * A page comes out when three more inches have arrived. Then *plDoGetImage (which may be null) is 1, and the page is
 * packed at *pDes, in the size written to OutImage.ImageWidth and ImageHeight; else all three are 0. Colour takes the
 * layout of OutImage.OutMode, where 0 becomes the scan mode. A null *pDes gets a block with the first page, which may
 * be handed in again and is the caller's to free; it grows where it must. Memory of the caller's own needs room for
 * 22 * InImage.YRes + 32 rows of the stream's width, and a longer page then comes in parts.
 * The status is SS_NOPAGEFINISHED, with or without a page, for as long as the stream lasts. Set lFinished with the last
 * strip, and call on with lFinished and a null pSrc until the status is another. SS_NOTHINGFOUND: no page had come out
 * by then, and all that came in is the page. A null pSrc with a null pDes drops the side's stream, a null pNi both.
 * ERR_BADVALUE for a bad size or length and ERR_NOTSUPPORT for other depths leave the stream as it is; after a failure
 * in the work, or a resolution that is too low, the next strip begins a new one. JPEG needs ContFormPaperJpeg. */
QM_API int32_t ContFormPaper(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, int32_t *plDoGetImage, int32_t *pStatus,
                             int32_t lFinished, float fPaperLength, int32_t lHolesNum, float fOverlappedT,
                             float fOverlappedB);

/* ContFormPaper, on the same two streams, with JPEG strips, JPEG pages or both.
 * In: with JPEGACCESS in InImage.ScanMode the strip is a whole JPEG stream of *pulJFIFSize bytes. InImage then gets its
 * size, depth and resolution as from JpegDecoder; keep them for the calls without a strip. The region reaches from
 * InImage.x and y to the picture's end (ERR_BADVALUE outside it). A strip that cannot be decoded gives the decoder's
 * codes and leaves the stream as it is; a damaged one that still decodes is taken.
 * Out: with JPEGCOMPRESSION in OutImage.Gray or Color, by the strips, a page is encoded at that part's JPEGQuality and
 * takes the raw page's place at *pDes, which needs the same room. *pulJFIFSize gets its bytes, and OutImage.OutMode
 * JPEGACCESS. If the encoding fails the raw page stays there. Without a JPEG page *pulJFIFSize is not written; it may
 * be null where nothing is JPEG. */
QM_API int32_t ContFormPaperJpeg(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, int32_t *plDoGetImage,
                                 int32_t *pStatus, uint32_t *pulJFIFSize, int32_t lFinished, float fPaperLength,
                                 int32_t lHolesNum, float fOverlappedT, float fOverlappedB);

/* ---- Edges and corners of a cropped page ---- */

/* OutImage.EdgeCleanup, bits. The fill colour is the background colour in OutImage.BW, Gray or Color, by the source. */
#define EDGE_FIXMODE 0x01             /* the bands OutImage.Edge, in pixels, get the fill colour */
#define EDGE_AUTOMODE 0x02            /* dark borders are found and painted over; not with EDGE_FIXMODE */
#define EDGE_TAIWANIDCARD 0x04        /* an identity card is cut out of its pouch; colour pages only */
#define EDGE_TAIWANIDCARDBORDER 0x0C  /* with 0.1 inch round it; EdgeCleanup takes it for EDGE_TAIWANIDCARD */
#define EDGE_FILLROUNDCORNER 0x10     /* dark backing in the round corners of a card gets the fill colour */
#define EDGE_FILLCORNER 0x20          /* in corners of any shape */
#define EDGE_DETECTDOCUMENTCOLOR 0x40 /* the page's own colour takes the place of the fill colour */
#define EDGE_AUTOTEARMODE 0x82        /* EDGE_AUTOMODE for torn edges */

/* Cleans the edges of the region of a gray or colour page; a black-and-white one takes EDGE_FIXMODE only. First the
 * card is cut out, then either dark borders go, or corners and bands are filled.
 * With EDGE_AUTOMODE the bands are the deepest that a border may be (0.02 to 0.5 inch), and it is painted like the
 * paper beside it; with all four 0 it may have any depth and gets the fill colour. InImage.BackgroundColor is the level
 * of the backing, and OutImage.EdgeAutoModeFactor, -10 to 10, makes less or more count as dark. The rear of a DUPLEX
 * card comes out in the size of its front, unless OutImage.AutoCrop has AUTOCROP_SIDES_APART.
 * The result is packed, in the size written to OutImage.ImageWidth and ImageHeight; colour takes the layout of
 * OutImage.OutMode, where 0 becomes the scan mode. *pDes is null for a new block, or memory of the caller's, also the
 * source; with no mode that does anything it is left alone. A page in which no identity card is found stays whole,
 * with status 0. SS_NOTHINGFOUND: the last step left the page as it was, being too small to tell its borders, or, for
 * its corners, of neither the size nor the shape of a card. A resolution of 0 counts as 300 dpi. */
QM_API int32_t EdgeCleanup(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* OutImage.DetectDogEar: corners to leave out, and the smallest fold that counts, in steps of 0.08 inch. */
#define DOGEAR_NOT_TOPLEFT 0x80
#define DOGEAR_NOT_TOPRIGHT 0x40
#define DOGEAR_NOT_BOTTOMLEFT 0x20
#define DOGEAR_NOT_BOTTOMRIGHT 0x10
#define DOGEAR_LENGTH 0x0F /* 0 looks for nothing */

/* Whether a corner of the region of a gray or colour page is folded over, so that the backing (InImage.BackgroundColor)
 * or the fill colour shows there: then the status is SS_DOGEAR. SS_NOTHINGFOUND for a page of less than an inch. */
QM_API int32_t DetectDogEar(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Enhancement ---- */

/* OutImage.Filter */
#define FILTER_BLUR 1
#define FILTER_SHARPEN 2
#define FILTER_UNSHARPMASK 3 /* sharpens edges, and leaves the grain of the paper alone */

/* Filters the region of a gray or colour page by OutImage.Filter, with the strength OutImage.Mask (0 copies, 15 is the
 * most); the resolution decides how far the filter reaches. The result has the format and the BytesPerLine of the
 * source. *pDes may be null for a new block, a buffer of the caller, or pSrc; the result begins there. Any other
 * Filter succeeds and leaves *pDes alone. Writes the size, and the scan mode into OutImage.OutMode. */
QM_API int32_t DoFilter(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Whitens each pixel of a black-and-white page that has at most OutImage.DespeckleLimit black pixels, itself among
 * them, within OutImage.DespeckleSize pixels. With OutImage.DespeckleMode 0 the page is inverted first, and comes out
 * inverted. *pDes may be null, pSrc, or a block, which is made larger where it must be and the library can. Writes the
 * size and OutImage.BW.BytesPerLine, (Pixel + 7) / 8. */
QM_API int32_t DoDespeckle(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* OutImage.Gray.Mode; from 2 on the tones stay as they are */
#define GRAYMODE_DOCUMENT 0
#define GRAYMODE_PHOTO 1

#define GRAYOPTION_AUTOCONTRAST 51

/* Turns a page of 8 or 24 bits into gray by OutImage.Gray.ColorFilter (0 luminance, 1 red, 2 green, 3 blue) and
 * improves its tones by OutImage.Gray.Mode. A document is white from OutImage.Gray.BackgroundLevel on at the latest
 * (0 stands for 230); the setting AutoPercent tells how many pixels may be lost at each end, in 1/100 percent. *pDes is
 * supplied by the caller, Pixel times Line bytes, and may be pSrc. plOption is null or points to a GRAYOPTION.
 * A colour photograph with COLORFILTER_CUSTOM is AdvColorDrop's, and needs GRAYIMAGE or BWIMAGE in OutImage.OutMode. */
QM_API int32_t GrayQuality(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const int32_t *plOption, int32_t *pStatus);

/* GrayQuality with GRAYOPTION_AUTOCONTRAST: a document's paper and print are found as the peaks of its histogram. */
QM_API int32_t AutoContrast(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* MagnificationParameters.Algorithm */
#define MAGNIFICATION_FEEDER 1
#define MAGNIFICATION_FLATBED 2

/* Corrects the scale of a page of 8 or 24 bits by the calibration that InitializeLib found in the library's folder:
 * NuvarIMPD.ini for the feeder, NuvarIMPDFB.ini for the flatbed, each with a file for every resolution. Without one for
 * the page, and for a page larger than the unit takes, the result is a copy. InImage.ScanMode is GRAYIMAGE or
 * COLORIMAGE with no other bit. *pDes receives a new block with packed lines, whatever it held, and OutImage its size.
 * pStatus must not be null. */
QM_API int32_t ImageMagnification(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi,
                                  const MagnificationParameters *pParameters, void *pReserved, int32_t *pStatus);

/* Measures a gray scan of the calibration chart at 150, 200, 300, 400 or 600 dpi, and writes NuvarIMPD.ini and the file
 * of that resolution into the current folder, for the host to copy into the library's. ERR_ENGINE when there is no grid
 * or the files cannot be written. pStatus must not be null. */
QM_API int32_t ImageMagnificationProofread(const uint8_t *pSrc, NIDATA *pNi, const ProofreadParameters *pParameters,
                                           void *pReserved, int32_t *pStatus);

/* Makes several pages of one scan, to be fetched with GetMultipleImage; the status tells how many. Of 24 bits: a gray
 * one by OutImage.Gray and a black-and-white one by OutImage.BW, also in Group 4, as the bits GRAYIMAGE and BWIMAGE of
 * OutImage.OutMode ask. Of 8 bits: the black-and-white one, never compressed. Pages of an earlier call that were not
 * fetched are dropped, whichever thread made them. */
QM_API int32_t MultiStream(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Hands out a page that waits: the first of a kind in OutImage.OutMode or, if that is 0, the next, whose kind is
 * written there. *pDes is null or a block as for DoDespeckle. Writes the size; the status tells how many pages are
 * left. SS_NOTFOUND comes with ERR_BADVALUE when none is of that kind, and with ERR_ENGINE when none waits: *pDes then
 * becomes null and what stood there is NOT freed, so keep its address.
 * When MultiStream has left none, the next document of a flatbed (see DeskewCrop) comes, whatever OutMode says now, in
 * a new block. A block of the library at *pDes is freed: to keep the page before, set *pDes to null first. pAngle may
 * be null; it gets the skew of such a document in degrees, clockwise. */
QM_API int32_t GetMultipleImage(const uint8_t *pUnused, uint8_t **pDes, NIDATA *pNi, float *pAngle, int32_t *pStatus);

/* ---- Backgrounds ---- */

/* OutImage.BackgroundSmooth. What becomes of the background; without one of these three every colour of it is made
 * flat, or with an OutImage.Mask of 0 or 1 all of them become the paper's: */
#define BGPFILLMAIN 0x40      /* its main colour becomes the fill colour */
#define BGPFILLALL 0xC0       /* all its colours become the fill colour */
#define BGPFILLWITHPAPER 0xC2 /* all its colours become the main one */
/* The kind of page, which with an OutImage.Mask above 0 has print found by the dynamic threshold, not by one level: */
#define BGPDOCTYPETEXT 0x10
#define BGPDOCTYPEPHOTO 0x20
#define BGPDOCTYPEMIXED 0x30
#define BGPHATCHREMOVAL 0x01   /* colours that are made flat lose their halftone screens; filling always does that */
#define BGPCOLORCORRECTED 0x04 /* the scanner has corrected the colours */

/* Evens out or replaces the background of a gray or colour region and keeps its print. OutImage.Mask is the
 * sensitivity, 0 to 5; exactly 4 with BGPFILLALL or BGPFILLWITHPAPER replaces everything that is not print. The fill
 * colour is OutImage.Gray.BackgroundColor, or OutImage.Color.BackgroundColorR, G and B. The result has the format and
 * the BytesPerLine of the source; *pDes is null for a new block, the source, or a buffer of the caller. Writes
 * OutImage.ImageWidth and ImageHeight. A region under an inch either way comes back as it is, with SS_NOTHINGFOUND.
 * Making colours flat with a kind of page and without BGPHATCHREMOVAL takes 8 or 24 bits and XRes equal to YRes. */
QM_API int32_t BackgroundProcess(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Dropping and keeping colours ---- */

/* These four take a colour page from pSrc on and make the kind of page in OutImage.OutMode, by the settings of that
 * kind in OutImage.BW, Gray or Color. The result is packed, in the size written to OutImage.ImageWidth and ImageHeight.
 * Black and white has lines of OutImage.BW.BytesPerLine (0: chosen and written back), by the dynamic threshold with
 * BWMODE_DYNAMIC and else by BW.Threshold; the three dropouts deliver it in Group 4 as lThreshold does. Unless said
 * otherwise *pDes is supplied by the caller and may be pSrc; null is answered with ERR_LOWMEMORY. */

/* ColorFilter */
#define COLORFILTER_NONE 0
#define COLORFILTER_RED 1
#define COLORFILTER_GREEN 2
#define COLORFILTER_BLUE 3
#define COLORFILTER_CUSTOM 4 /* a colour of the caller's */
#define COLORFILTER_AUTO 5   /* with ADVDROP_FAST or ADVDROP_QUALITY: the colours of which the page has most */

/* AdvDrop, bits. The others count together with the first. */
#define ADVDROP_ON 0x01
#define ADVDROP_RED_ONLY 0x04 /* gray, with one of the last two: any of these three gives the ColorFilter's channel */
#define ADVDROP_GREEN_ONLY 0x08
#define ADVDROP_BLUE_ONLY 0x10
#define ADVDROP_DISTANCE 0x20 /* gray, with one of the last two: the tones are not stretched to black and white */
#define ADVDROP_FAST 0x40     /* the automatic dropout, with typical inks of the ColorFilter's colour */
#define ADVDROP_QUALITY 0x80  /* and with those that it finds on the page */

/* Makes gray or black and white of 24 bits, without one colour: pixels whose ColorFilter channel is ahead of both
 * others by more than DropThreshold become white. With COLORFILTER_CUSTOM the colour is RDropValue, GDropValue and
 * BDropValue, give or take DropTolerance degrees of hue, and on gray its pixels get Gray.BackgroundColor. Gray is white
 * from Gray.BackgroundLevel on (so 0 makes all of it white), and is improved by Gray.Mode. Without ADVDROP_ON, gray and
 * the dynamic threshold take the filter's channel as it is. The dynamic threshold writes InImage.BackgroundColor. */
QM_API int32_t AdvColorDrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Takes 24 or 32 bits, and chooses by ColorFilter and AdvDrop:
 * - COLORFILTER_CUSTOM drops the first colour of pColorList (red, green, blue; white ends the list), and the fewer of
 *   its neighbours the higher DropThreshold is, 0 to 20. Elsewhere the list may be null, but for the last case.
 * - COLORFILTER_NONE, or ADVDROP_ON alone, is AdvColorDrop.
 * - ADVDROP_FAST and ADVDROP_QUALITY measure the paper, and draw what is not the form as ink on white; DropThreshold is
 *   0 to 20, usually 10. *pDes may be null. Black and white is always dynamic, in Pixel / 8 bytes a line. They write
 *   BW.Threshold, BW.Sensitivity and Gray.Mode; where COLORFILTER_AUTO finds no colour, the result is the page's
 *   luminance, and Gray.ColorFilter becomes 0. Status SS_NOTHINGFOUND: the page was too small to look for colours,
 *   or, with ERR_ENGINE, they cannot be told from the paper.
 * - A colour result has 24 bits. Of a channel's filter ADVDROP_ON alone is the fast automatic dropout here; with
 *   ADVDROP_FAST or ADVDROP_QUALITY the pixels in which the channel is ahead become white.
 * Above 300 dpi both ways the work is done at 300 dpi and scaled back; *pDes may then be null for gray and colour, and
 * black and white has (Pixel + 7) / 8 bytes a line. */
QM_API int32_t AdvColorDrop2(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pColorList,
                             int32_t *pStatus);

/* AdvColorDrop2 for gray and black and white, always at the page's own resolution. COLORFILTER_CUSTOM drops up to three
 * colours, each with a Tolerance of 0 to 100 and, for gray, the BackgroundLevel that its pixels get. Black entries are
 * taken out of the list, and DropNum is lowered. pColors must not be null. */
QM_API int32_t AdvColorDrop3(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, CustomColorStructure *pColors,
                             int32_t *pStatus);

/* The reverse of AdvColorDrop: one colour and dark print stay, and the rest becomes white, or Gray.BackgroundColor.
 * Sets AdvDrop to ADVDROP_ON, and rewrites the filter of a channel as COLORFILTER_CUSTOM with its pure colour and a
 * DropTolerance of 20. Gray.Mode and BW.Compression do not count. */
QM_API int32_t AdvColorKeep(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Blank pages ---- */

/* Tells whether a page is blank: status SS_BLANKPAGE, else 0. The page begins at pSrc and is read by InImage.ScanMode,
 * Pixel, Line, BytesPerLine and XRes (50 at least). InImage.BackgroundColor says which backing may show round the
 * sheet; a value up to 60 is written back as 0, one from 180 on as 255. The higher OutImage.BlankThreshold, 0 to 100,
 * the fainter and smaller the print that counts; near 100 even grain and what shines through from the other side do.
 * 50 is usual.
 * With an OutImage.RefBlankSize the page is blank when its Group 4 file would have fewer bytes than that. Crop it
 * first: much dark backing passes for the paper and hides the print. A page of under 200 pixels or 100 lines is then
 * blank when its rarer tone covers at most 2 x BlankThreshold percent of it, and always with 1.
 * With the setting DeviceGroupFlag an earlier method decides, which wants a cropped page too, leaves BackgroundColor
 * alone, and allows every such small page (100 - BlankThreshold) / 100 percent.
 * OutImage.ImageWidth and ImageHeight become the page's size. ERR_FAILURE for a page that cannot be judged, such as
 * one of a single gray without any grain; ERR_ENGINE for a buffer that is shorter than the record says. */
QM_API int32_t BlankPageDetection(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved,
                                  int32_t *pStatus);

/* ---- Orientation ---- */

/* OutImage.AOMode. The area is OutImage.AOArea, in pixels, its right and bottom included. */
#define AOMODE_QUICK 0        /* stops as soon as some characters agree */
#define AOMODE_THOROUGH 1     /* every character of the page has a vote */
#define AOMODE_QUICK_INSIDE 2 /* the same two, within the area */
#define AOMODE_THOROUGH_INSIDE 3
#define AOMODE_QUICK_OUTSIDE 4 /* and without it */
#define AOMODE_THOROUGH_OUTSIDE 5
#define AOMODE_FAINT_PRINT 6 /* as the first, then with many thresholds: for cards; slow on large pages */

/* Finds which way the print stands and sets the page upright. Takes 1, 8, 24 or 32 bits a pixel from pSrc on, and reads
   InImage.XRes, OutImage.AOMode and AOArea. It goes by the shapes of letters: heavy or blurred type and tables of
   figures can be misjudged, in any mode. The status tells by how much the print was turned clockwise,
   SS_ORIENTATION0 to SS_ORIENTATION270, or is SS_NOTHINGFOUND, and the page then comes out as it stands.
   *pDes may be null, pSrc, or a block of the library, which is made large enough. The new size is in
   OutImage.ImageWidth and ImageHeight, for black and white the bytes of a line in OutImage.BW.BytesPerLine; a quarter
   turn leaves no padding. Black-and-white lines may have Pixel / 8 bytes, as lThreshold makes them. For a page without
   pixels *pDes stays as it is. With ROTATE_BY_PRINT in OutImage.Rotate there is only the status, and pDes may be null.
   The padding of black-and-white lines is turned with them, so the last line must have its own too.
   ERR_NOTSUPPORT before InitializeLib. */
QM_API int32_t AutoOrientation(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* The same status without a page, always by the library's own engine. InImage.ScanMode says what the pixels are. The
   four bytes at *pDes, a new block where that is null, receive the angle in 1/128 degree as an int32_t, -1 for none. */
QM_API int32_t AutoOrientationOnlyDetectAngle(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved,
                                              int32_t *pStatus);

/* ---- What kind of page it is ---- */

/* OutImage.OutMode: colour is what differs from the paper, so that tinted paper alone makes no colour page. */
#define AUTOCOLOR_BACKGROUND 0x4000

/* Tells whether a page of 24 bits needs colour: status SS_COLORPAGE or SS_BWPAGE. The higher OutImage.ACThreshold, 1 to
 * 99, the stronger and larger a colour must be; other values take the setting of the scanner model, usually 37.
 * With a null pDes or *pDes that is all. Otherwise *pDes is a page supplied by the caller, as large as the source, and
 * may be pSrc. A colour page is copied there with its BytesPerLine. Any other is converted as the bits of
 * OutImage.OutMode ask: GRAYIMAGE as by GrayQuality, else BWIMAGE as by lThreshold, Group 4 included, and the status is
 * then 0; with BWMODE_FIXED by OutImage.BW.Threshold and ColorFilter, and it stays SS_BWPAGE. OutImage.ImageWidth and
 * ImageHeight tell the size of a colour page or a converted one. ERR_ENGINE when decision or conversion fail. */
QM_API int32_t AutoColorDetection(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Chooses the resolution for a page of 8 or 24 bits that was scanned at 300 dpi: 200 from a length of 157 mm on, else
 * 300. That number is the status. The page comes back in it, packed, as OutImage.OutMode says: BWIMAGE (white from 128
 * on), GRAYIMAGE (both by OutImage.Gray.ColorFilter) or COLORIMAGE; with any other value there is no page. *pDes may be
 * null for a new block, pSrc, or memory that is large enough. Writes the size, for black and white
 * OutImage.BW.BytesPerLine, and clears OutImage.Option. A gray page that is asked for in colour comes back as it is,
 * with ERR_NOTSUPPORT. Without memory the result is ERR_LOWMEMORY, or SS_LOWMEMORY where the resampling lacks it. */
QM_API int32_t AutoResolution(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Judges the region of a gray or colour page, less the bands OutImage.Edge, by its main colours. The status is
 * SS_DOCTYPE_1 (text on a mostly dark page), SS_DOCTYPE_2 (photo), SS_DOCTYPE_MIXED (also anything of the size of a
 * card), or 0 where nothing speaks for one of them, as with plain print on light paper.
 * With the setting DeviceGroupFlag only the outer 0.1 inch counts: SS_DOCTYPE_2 where it is uneven, without any grain,
 * or darker than the setting DTBRONTAVELPhotoThreshold (68; read once, with the first page), else 0. */
QM_API int32_t DocumentType(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Returns 1 when a page of GRAYIMAGE or COLORIMAGE is the front or the rear of a national identity card of mainland
 * China, else 0 or an ERR_ code. The page must be cropped to the card, upright or upside down, and have 150 dpi or
 * more. The status is not written. */
QM_API int32_t DetectChinaIDCard(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved,
                                 int32_t *pStatus);

/* ---- JPEG ---- */

/* OutImage.Gray.Compression and OutImage.Color.Compression */
#define JPEGCOMPRESSION 2

/* OutImage.Gray.JPEGQuality and OutImage.Color.JPEGQuality: a step from 0 to 15, for the qualities 20 to 98 (11, which
 * is 77, is usual), and one of these for the pixels, across and down, that share a colour */
#define JPEGSAMPLING_2X1 0x00
#define JPEGSAMPLING_1X1 0x10
#define JPEGSAMPLING_1X2 0x20
#define JPEGSAMPLING_2X2 0x30

/* OutImage.OutMode: the library's own encoder writes no restart markers, and so works on one thread */
#define JPEGCOMPACT 0x2000

#pragma pack(push, 1)

/* Two texts of a stream's EXIF segment. Each ends in a zero unless it fills its field. */
typedef struct EXIFImageInfo {
    char Software[256];
    char Artist[256];
} EXIFImageInfo;

#pragma pack(pop)

/* libjpeg-turbo, which is linked in, does the coding. The library's own baseline codec, whose pixels and bytes differ a
 * little, takes the pictures that it refuses, and all of them with QMDisableLibJpeg=1 in the settings. Any number of
 * threads may code at once, each with a record of its own. */

/* Decodes a gray or colour stream of *pulJpegSize bytes. Gray stays gray; colour comes as COLORIMAGE unless
 * OutImage.OutMode names a layout of four bytes, whose fourth is 0. *pDes may be null for a new block, or memory that
 * holds the lines, packed; that may be pSrc.
 * InImage describes the whole picture afterwards: ScanMode (its JPEGACCESS stays), BitsPerPixel, Channels, Pixel, Line,
 * BytesPerLine, and XRes and YRes where the stream tells them; its size is also in OutImage.ImageWidth and ImageHeight.
 * With a null pDes only the headers are read, and colour is described as COLORIMAGE whatever OutMode says.
 * Strips: OutImage.JpegStripLines is a multiple of 16, or 0 for the whole picture, and JpegStripStart the first line.
 * While lines are left the picture stays open under the id in OutImage.InternalUse: pass the same stream and record
 * again. The last strip or a failed one closes it, and so does a call with null for both pSrc and pDes. 64 pictures can
 * be open; one more is ERR_FAILURE.
 * A stream that is cut or damaged but still gives a picture returns 0 with SS_ILLEGALDATA. ERR_NOTSUPPORT: a kind of
 * JPEG that is not read, such as CMYK or 12 bits. ERR_ENGINE: no usable stream, one far too short for the size that it
 * claims, or an id that is not open. ERR_BADVALUE with SS_ILLEGALDATA: wrong strip lines. */
QM_API int32_t JpegDecoder(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint32_t *pulJpegSize,
                           int32_t *pStatus);

/* The same, and fills *pEXIFImageInfo, unless that is null, with the stream's texts or with empty ones. An EXIF segment
 * that points outside the stream gives ERR_ENGINE with SS_ILLEGALDATA; the lines are in *pDes all the same. */
QM_API int32_t JpegDecoderEXIF(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, EXIFImageInfo *pEXIFImageInfo,
                               const uint32_t *pulJpegSize, int32_t *pStatus);

/* Encodes the region InImage.x, y, Pixel, Line of a page of 8, 24 or 32 bits, up to 65535 pixels a side, as a baseline
 * JFIF stream with the resolution InImage.XRes and YRes. OutImage.Gray for 8 bits, else OutImage.Color, must have
 * JPEGCOMPRESSION and gives the JPEGQuality. *pDes may be null for a new block, which has 4 MB to spare behind the
 * stream, or memory that holds the stream; that may be pSrc. Written: *pulJFIFSize, OutImage.ImageWidth and
 * ImageHeight, and into OutImage.OutMode the bits of the scan mode and JPEGACCESS.
 * ERR_BADVALUE: a black-and-white scan mode or another compression (SS_BADSCANMODE), no pixels or an unknown sampling
 * (SS_ILLEGALDATA). ERR_NOTSUPPORT: other depths and larger pages. Null for both pSrc and pDes is as in JpegDecoder. */
QM_API int32_t JpegEncoder(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulJFIFSize, int32_t *pStatus);

/* The same, with an EXIF segment that holds the two texts, unless pEXIFImageInfo is null. It adds up to 562 bytes. */
QM_API int32_t JpegEncoderEXIF(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const EXIFImageInfo *pEXIFImageInfo,
                               uint32_t *pulJFIFSize, int32_t *pStatus);

/* ---- Cropping JPEG pages ---- */

/* DeskewCrop of a page that comes as JPEG or raw, whole or in strips, and goes out as JPEG or raw.
 * Source: with JPEGACCESS in InImage.ScanMode a stream of ulSrcJFIFSize bytes, which gives size, depth and, if it tells
 * one, the resolution; else rows of 8, 24 or 32 bits as InImage describes them. InImage.x and y must be 0.
 * Result: a stream of *pulDesJFIFSize bytes where OutImage.Gray (for a gray page) or Color has JPEGCOMPRESSION, in its
 * JPEGQuality; else packed rows, colour in the layout of OutImage.OutMode. *pDes is as for DeskewCrop; a new block
 * with a stream has 4 MB to spare, and none is left after a failure. Written: OutMode (the layout, and JPEGACCESS for a
 * stream), ImageWidth and ImageHeight (of the whole result), *plDesStripHeight (the rows of this call), and InImage,
 * which describes the whole page afterwards: fill it in anew for each page. pulDesJFIFSize may be null for raw results,
 * plDesStripHeight for a page in one call without AUTOCROP_FIXED_SIZE, pDocInfo always. Where *pDes is a pSrc that
 * holds a stream, a strip or a page for AUTOCROP_FIXED_SIZE, it counts as other memory and must hold the result.
 * Calls: OutImage.InternalUse is 0 at first, and holds the page's id from call to call. 32 pages can be open; one more
 * is ERR_FAILURE. The id is released and 0 again when the page is out or a call has failed.
 *   pSrc and pDes    the whole page, or its last strip, and the first output
 *   pSrc alone       a strip, as wide as those before it. A JPEG strip is a stream of its own of 256 bytes or more;
 *                    strips of one height, a multiple of 16, with the same tables are joined without being decoded.
 *                    Raw strips are kept as JPEG, with its loss, once the page is 32 inches long, and from the start
 *                    with JPEGCOMPACT in OutMode. After an output call it begins a new page
 *   pDes alone       output. While the status is SS_NOPAGEFINISHED further strips of the result follow, each JPEG
 *                    strip as a stream of its own. On a FLATBED a status above 0 counts the documents that wait, and
 *                    each further call hands out the next, in a new block as GetMultipleImage does
 *   neither          drops the page and releases its id
 * A null pNi forgets how many calls the open pages have had, and releases nothing.
 * Without AUTOCROP_CROP, AUTOCROP_FIXED_SIZE, AUTOCROP_SEVERAL_DOCUMENTS and Rotate the page is only converted, and a
 * whole stream that is to go out as JPEG comes back as it is. A sheet of 42 inches or more, and a page for whose raster
 * there is no memory, is cut to its content or the fixed size without being straightened or turned: the angle is 0.
 * So is a page in strips whose usual crop fails, or whose strips could not be joined and exceed 32768 lines. A fixed
 * height of 42 inches or more leaves AutoCrop as AUTOCROP_FIXED_SIZE, and Rotate, Merge2Side, BadPixelRemoval and
 * EdgeCleanup as 0.
 * Statuses are those of DeskewCrop, and SS_ILLEGALDATA with result 0 for a damaged stream that still gave a picture.
 * The front of a merged sheet has no image: SS_BLANKPAGE and no rows. If the crop of its rear fails, so does the call,
 * and the sheet must be handed in again. Calls of all threads take turns. */
QM_API int32_t JpegCropEx(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, uint32_t *pulDesJFIFSize,
                          int32_t *pStatus, uint32_t ulSrcJFIFSize, int32_t *plDesStripHeight);
QM_API int32_t JpegCrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulDesJFIFSize, int32_t *pStatus,
                        uint32_t ulSrcJFIFSize, int32_t *plDesStripHeight);

/* The same for a feeder whose pages follow one another in one stream of lines, as with DeskewCropCont. The first output
 * call of a page may offer the first lines of the side's next page in pSrcRequest, in the form of pSrc: a stream of
 * ulSrcRequestJFIFSize bytes, or lSrcRequestLines raw rows. They complete a corner of the sheet that reaches into them;
 * lines of another width or depth are ignored. The next page is still handed in from its first line on.
 * An OutImage.InternalUse above 32 is ERR_FAILURE here, while JpegCropEx takes it for 0. */
QM_API int32_t JpegCropContEx(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo,
                              uint32_t *pulDesJFIFSize, int32_t *pStatus, uint32_t ulSrcJFIFSize,
                              const uint8_t *pSrcRequest, uint32_t ulSrcRequestJFIFSize, int32_t lSrcRequestLines,
                              int32_t *plDesStripHeight);
QM_API int32_t JpegCropCont(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulDesJFIFSize,
                            int32_t *pStatus, uint32_t ulSrcJFIFSize, const uint8_t *pSrcRequest,
                            uint32_t ulSrcRequestJFIFSize, int32_t lSrcRequestLines, int32_t *plDesStripHeight);

/* ---- Form lines ---- */

/* OutImage.LineTypeBeRemoved */
#define FORMLINES_ALL 1
#define FORMLINES_HORIZONTAL 2
#define FORMLINES_VERTICAL 3

/* Whitens the ruled lines of a form and keeps the strokes that cross or touch them, so that character recognition sees
 * the writing alone. The page may be skewed by some degrees. Lines are up to 2 mm thick; whatever is smaller than 14 mm
 * both ways stays, and so do dotted and dashed lines. The bars of a barcode count as lines from 14 mm on, and go: a
 * LinePixelLengthIn300dpi above their length keeps them. A line that the threshold has broken stays in part: make the
 * page from the channel in which coloured lines are darkest.
 *   InImage.ScanMode must be BWIMAGE (else ERR_BADVALUE, SS_BITSUNSUPPORTED). Also reads Pixel and Line; BytesPerLine,
 * from (Pixel + 7) / 8 to 65535; XRes, for both axes (200 to 600 are usual; up to 38 next to nothing is removed);
 * OutImage.LineTypeBeRemoved; and OutImage.LinePixelLengthIn300dpi, the shortest line to remove in 1/300 inch, or -1
 * for 8 mm; 0 is a length, not a default. A BytesPerLine or type out of range, a length below -1 and a null pDes give
 * ERR_ENGINE with SS_ILLEGALDATA.
 *   The result has the size and the BytesPerLine of the source, and all bits behind the last pixel of a line are set.
 * *pDes may be null for a new block, to be given to FreeMemory, which has room for twelve such pages; pSrc; a block of
 * the library, which grows where it must; or Line times BytesPerLine bytes of the caller's. After an error it is as it
 * was. Writes OutImage.ImageWidth, ImageHeight and BW.BytesPerLine. Any number of threads may call it at once. */
QM_API int32_t FormLinesRemoval(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Page repair ---- */

/* The functions of this block work on Pixel x Line pixels from pSrc on; InImage.x and y do not count. *pDes is null for
 * a new block, the source, or a buffer of the caller. Where a page comes back, OutImage.ImageWidth and ImageHeight are
 * written; they are those of the source. Any number of threads may call at once.
 *
 * All but ColorRegistration need pStatus and take a GRAYIMAGE of 8 or a COLORIMAGE of 24 bits, else SS_BADSCANMODE or
 * SS_BITSUNSUPPORTED. They read XRes for both directions, and their result has no padding, whatever BytesPerLine is.
 * When the work itself fails the status is SS_MODULEFAILED, also for ERR_LOWMEMORY. */

#define PHR_MAX_HOLES 384 /* of each kind */

#pragma pack(push, 1)
typedef struct PHRBox {
    int32_t left, top, right, bottom; /* pixels of the page, all four included; they may lie outside it */
} PHRBox;

typedef struct PHRBoxPair {
    PHRBox first, second;
} PHRBoxPair;

typedef struct PHRHoleList {
    PHRBox *pSquareBox;     /* rectangles */
    PHRBox *pCircleBox;     /* discs as wide as their boxes */
    PHRBox *pEllipseBox;    /* slots with round ends */
    PHRBoxPair *pDoubleBox; /* holes that were punched twice: two discs as wide as the first box */
    int32_t nSquareNum, nCircleNum, nEllipseNum, nDoubleNum; /* 0 to PHR_MAX_HOLES */
} PHRHoleList;
#pragma pack(pop)

/* Finds punched holes: round ones of 5 to 10 mm, slots and double punches 5 to 7.5 mm wide, and in rows of five or more
 * also rectangles and round ones from 4 mm. All of a hole must lie within 19 mm of an edge of the image, not of the
 * paper. The usual filing holes reach 15 mm into the sheet, so 4 mm of backing hide them: call DeskewCrop first. XRes
 * must be 50 or more, else ERR_BADVALUE. InImage.BackgroundColor is the level that shows through a hole; 255 stands for
 * the settings PHRBackgroundColorR, G and B of the Model, which are 255 where missing. On a white backing a hole is
 * found by its shadow. pUnused must not be null.
 * The list is overwritten. It gets four new blocks with room for PHR_MAX_HOLES entries each, also when nothing is
 * found; give them to PunchHoleRepair or each to FreeMemory. The boxes include a margin of 0.5 mm, or of 1.2 mm on a
 * backing above 70. A null list is SS_BADRECORD, and more holes than a list takes are ERR_LOWMEMORY. */
QM_API int32_t PunchHoleDetection(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved,
                                  int32_t *pStatus, PHRHoleList *pHoleList);

/* Fills the holes of a list, which the caller may have changed, from the paper around them. A box with right < left or
 * bottom < top is passed by. A success gives the four blocks to FreeMemory and sets their pointers to null; after a
 * failure they are still the caller's. ERR_ENGINE for a list with a null pointer or a count out of range. */
QM_API int32_t PunchHoleRepair(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus,
                               PHRHoleList *pHoleList);

/* Finds the holes and fills them. OutImage.HoleSensitiveLevel runs from 1, which takes the most for a hole, to 21,
 * which takes the least; 0 is the usual 17, and PunchHoleDetection works at 11. From 9 down, marks of any shape and of
 * 1.6 to 12 mm go as well, and with them any print near the edges that looks like the backing. */
QM_API int32_t PunchHoleRemoval(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Lifts the shadow along the binding of an open book, which may run down or across the scan, to the level of the paper
 * beside it; a thin line stays in the fold itself. Colours keep their hue, and nothing is moved: curved lines stay
 * curved. Large smooth areas of a picture are evened out like paper. A page on which no binding is found comes back as
 * it is, with the result 0. That is rare: a rule or a margin passes for a binding, so call it for books only. */
QM_API int32_t BookScanCorrection(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Colours that are out of register give dark print coloured fringes. This makes most of the narrow ones gray.
 * Takes colour of 24 or 32 bits, else SS_COLORONLY, or SS_BITSUNSUPPORTED where BitsPerPixel does not fit ScanMode.
 * Source and result are Line x BytesPerLine bytes: the padding is copied, that of the last line too, and so is the
 * fourth byte of a pixel. SS_ILLEGALDATA for a null pNi and for a BytesPerLine that does not hold the pixels. */
QM_API int32_t ColorRegistration(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Patch codes and barcodes ---- */

/* Reads or draws a patch code: four bars along the leading edge, which part the jobs in a stack of paper. A type is
 * named by its status. With W for a wide bar and n for a narrow one, from the edge on:
 *     SS_PATCH1 to 10             WWnn WnnW WnWn nWWn nWnW nnWW WWWn WWnW WnWW nWWW   (1/8 and 1/16 inch)
 *     SS_KODAKPATCH1 to 4, T, 6   WWnn WnnW WnWn nWWn nWnW nnWW                       (0.2 and 0.08 inch)
 * Both ways it takes 1, 8, 24 or 32 bits a pixel and InImage.XRes and YRes of 50 or more (0 stands for 200 dpi); any
 * number of threads may call at once.
 * With a null plCreateType, or a value there that is no type, the region of pSrc is read; pDes is not used. The bars
 * must run across the page, within 4 inches of its first print. The status is the type, 0 for a page without one, or
 * SS_NOTHINGFOUND for a page too small to look at: under an inch long, or up to about 2.2 inches wide.
 * With a type in *plCreateType its sheet is drawn, InImage.Pixel x Line and packed, with bars along all four edges and
 * a caption; pSrc may be null. *pDes is null for a new block, or memory that is large enough. Writes the size, for
 * black and white OutImage.BW.BytesPerLine, and the scan mode into an OutImage.OutMode of 0. SS_NOTHINGFOUND: a sheet
 * under 3.45 inches either way has no room for the bars; a new block is then white, and other memory is not written.
 * Make it 3.6 inches long at least: on a shorter sheet the side bars are so short that they can pass for a bar. */
QM_API int32_t PatchCode(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const int32_t *plCreateType,
                         int32_t *pStatus);

#pragma pack(push, 1)

typedef struct BarcodeArea {
    int32_t X, Y;        /* top left corner, in pixels */
    int32_t Pixel, Line; /* width and height; -1 is not held against the page, and means what the engine says */
    int32_t Type;        /* what to look for, in the engine's codes */
    int32_t Param;       /* for "AccuBarcode.dll" */
} BarcodeArea;

typedef struct BarcodeResult {
    int32_t X, Y;          /* the first corner that the engine names, in pixels */
    int32_t Width, Height; /* from there to the corners in the same row and column; 0 where there is none */
    int32_t Type;
    char *Text; /* ends in a zero */
} BarcodeResult;

typedef struct BarcodeResultList {
    uint32_t Count;
    BarcodeResult Results[1]; /* Count of them */
} BarcodeResultList;

#pragma pack(pop)

/* Reads the barcodes in an area of a page of 1, 8, 24 or 32 bits, through an engine of another maker. The page begins
 * at pSrc; an area that leaves it is ERR_BADVALUE. *ppList is null, or a list of an earlier call whose texts have been
 * given back, which is used again. The caller gives each Text and then the list to FreeMemory.
 * The result is 0, with *ppList as it was, also where nothing is found, no engine is installed, the engine crashes or
 * the buffer is too short. One page is read at a time: other threads wait. */
QM_API int32_t BarcodeDetection(const uint8_t *pSrc, BarcodeResultList **ppList, NIDATA *pNi, const BarcodeArea *pArea,
                                int32_t *pStatus);

/* What a barcode engine must export, with C linkage. The first InitializeLib looks for a shared library named
 * "DynamicBarcode.dll" and, only where there is none, for "AccuBarcode.dll": in this library's folder, then wherever
 * the system looks. The last TerminateLib unloads it.
 * Both get the page as a device-independent bitmap, which is theirs to read until they return: a header of 40 bytes, a
 * palette for 1 and 8 bits, and the rows from the bottom up, each filled up to four bytes, with blue first.
 *
 * "DynamicBarcode.dll" exports Search. The right and bottom edges are X + Pixel and Y + Line of the area; *punSize
 * holds unSize. It returns null, or a block from malloc, which the library frees. Packed in it are a uint32_t count
 * and for each barcode an int32_t type, an int32_t length, so many bytes of text, a uint32_t count of corners (one at
 * least) and for each corner x and y as floats. */
typedef void *QMBarcodeSearch(void *pBitmap, uint32_t unSize, int32_t lZero, int32_t lLeft, int32_t lTop,
                              int32_t lRight, int32_t lBottom, int32_t lType, uint32_t *punSize, int32_t l240);

/* "AccuBarcode.dll" exports InitializeBarcode, SearchBarcode and TerminateBarcode. The first returns 0 when the engine
 * is ready. Otherwise the last is called, the only time that it is, and the engine is loaded and started once more
 * five seconds later. SearchBarcode makes the list itself, and its result and status are those of BarcodeDetection.
 * FreeMemory takes the engine's blocks back only where they come from the allocator given to SetAllocFunctions. */
typedef int32_t QMInitializeBarcode(void);
typedef int32_t QMSearchBarcode(void *pBitmap, BarcodeResultList **ppList, NIDATA *pNi, const BarcodeArea *pArea,
                                int32_t *pStatus);
typedef void QMTerminateBarcode(void);

/* ---- Marked forms ---- */

/* Both functions take a gray or colour page from pSrc on, by InImage.BitsPerPixel, Pixel, Line, BytesPerLine and XRes
 * (usually 200 or 300 dpi). A BytesPerLine too small for the pixels is ERR_NOTSUPPORT with ERR_BADVALUE as the status.
 * A mark is a filled dark area that is 2 mm thick or more. Any number of threads may call at once. */

/* OMRDetectResult.byDetectMode */
#define OMRMODE_LAYOUT 0    /* corner marks, marks, labels and outlined boxes */
#define OMRMODE_ALL_MARKS 1 /* every filled area is a mark; corners and boxes are not looked for */

/* OMRRegionInfo.kind */
#define OMRKIND_LABEL 0
#define OMRKIND_MARK 1
#define OMRKIND_BOX 2

/* OMRDetectResult.lCornerCode, and the "template mode" of a template file: the corners that have a mark */
#define OMRCORNERS_ALL 101
#define OMRCORNERS_TOP 201
#define OMRCORNERS_LEFT 202
#define OMRCORNERS_RIGHT 203
#define OMRCORNERS_BOTTOM 204
#define OMRCORNERS_NOT_TOPLEFT 301
#define OMRCORNERS_NOT_TOPRIGHT 302
#define OMRCORNERS_NOT_BOTTOMLEFT 303
#define OMRCORNERS_NOT_BOTTOMRIGHT 304

#pragma pack(push, 1)

typedef struct OMRPoint {
    int32_t x, y;
} OMRPoint;

typedef struct OMRMarkInfo {
    int32_t left, top, right, bottom; /* all four belong to it */
    int32_t centerX, centerY;
    int32_t width, height;
} OMRMarkInfo;

typedef struct OMRRegionInfo {
    int32_t left, top, right, bottom;
    int32_t centerX, centerY;
    int32_t weight; /* 53/64 of the pixels of its core at half scale: a guide to the "number" of a template */
    int32_t width, height;
    uint8_t kind;
} OMRRegionInfo;

typedef struct OMRDetectResult {
    OMRRegionInfo *pRegionInfo; /* marks and labels together, in pixels of the page */
    int32_t lRegionCount;
    OMRRegionInfo *pTemplateInfo; /* outlined boxes, in a grid of 200 x 200 cells between the corner marks */
    int32_t lTemplateCount;
    OMRMarkInfo *pMarkInfo;
    int32_t lMarkCount;
    OMRMarkInfo *pLabelInfo; /* null when there are none */
    int32_t lLabelCount;
    OMRPoint *pPointInfo; /* the centres of the marks, by y and then x */
    int32_t lPointCount;
    uint8_t byDetectMode; /* the one field that is read */
    int32_t lCornerCode;
} OMRDetectResult;

#pragma pack(pop)

/* Measures a straight, empty form, for a template to be made of it. With OMRMODE_LAYOUT a filled area counts when it
 * shares a row or a column with another. Corner marks lie within an inch of their corners; they are marks, with all
 * four also every area that shares both a row and a column with others, and the rest are labels.
 * The lists are new blocks, which the caller gives to FreeMemory. Hand in null pointers: a failure frees and clears
 * what pRegionInfo, pMarkInfo, pLabelInfo and pPointInfo hold, and success overwrites them.
 * ERR_NOTSUPPORT: no filled area. ERR_ENGINE: no two corner marks along one edge, or they are not in line.
 * ERR_LOWMEMORY is also the answer to a form without marks, to any other mode and, with status 0, to a form without an
 * outlined box of at least 15 x 15 cells. */
QM_API int32_t OMRAutoDetection(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, OMRDetectResult *pResult,
                                void *pReserved, int32_t *pStatus);

/* Warps a scanned form so that its marks lie where its description has them. szPath names the description:
 * - A file that ends in ".json", in pixels of the scan. Its marks are all taken to be on the page.
 * - A folder of such files, read anew by every call. The page is first straightened by its ruled lines, IN pSrc, which
 *   must be writable. Of the templates with the page's corner code the one whose boxes fit best is taken, the first by
 *   name among equals, and scaled from its "resolution" to the page's.
 * The files look like JSON, but are searched for their keys: keep this order, these lines and the quotes round the
 * numbers, with no blank after a colon. A file on its own needs nothing from "template size" on.
 *     "pick point":[
 *     {"x0":"0",
 *     "number":"40"}                  the fewest pixels of a mark's core; 0: half those of a usual mark on the page
 *     ],
 *     "full size":[                   of the result; a file on its own that has none leaves it to OutImage
 *     "width":"2480",
 *     "height":"3508",
 *     "resolution":"300"
 *     ],
 *     "mark":[{"range":[
 *     {"pos":"0"},                    a line for each point of "sort" after the fourth, and one at least
 *     {"pos":"1"}
 *     ]}],
 *     "sort":[
 *     {"x":"150","y":"150"},          the centres of the marks: top left, top right, bottom left, bottom right, others
 *     ...
 *     ],
 *     "template size":"1",            how many boxes follow
 *     "template mode":"101",          the corner code
 *     "template":[
 *     {"startX":"20","startY":"30","endX":"180","endY":"90"}     as in OMRDetectResult.pTemplateInfo
 *     ]
 * *pDes receives a new block, whatever it held: packed, gray or of 24 bits, white where the scan does not reach.
 * Writes the size and OutImage.OutMode. After a failure *pDes is null, or as it was where the description was refused:
 * ERR_ENGINE for a path that is neither kind or a folder without such files, ERR_LOADLIBRARY for a file that cannot be
 * opened, -1 for a broken one, ERR_NOTSUPPORT with SS_NOTHINGFOUND when the first four points span no frame, and
 * ERR_LOWMEMORY for a size that no page has. Of the page: ERR_NOTSUPPORT when no template fits or no four marks frame
 * it, ERR_ENGINE for unusable corner marks, which may lie within 1.25 inches of their corners. */
QM_API int32_t OMRCorrection(uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const char *szPath, int32_t *pStatus);

/* ---- Machine-readable zones ---- */

/* MRDResultRecord.nForm: the four forms of ICAO 9303 that are known */
#define MRD_PASSPORT 6001 /* two lines of 44 characters, the first a "P" */
#define MRD_VISA_44 6002  /* two lines of 44, "V" */
#define MRD_VISA_36 6003  /* two lines of 36, "V" */
#define MRD_IDCARD 6004   /* three lines of 30, "A", "C" or "I" */

/* The indexes of MRDResultRecord.List, with the codes that their entries have for a passport, a visa and a card. */
#define MRD_LIST_NUMBER 0       /* 103, 203 */
#define MRD_LIST_BIRTHDATE 1    /* 105, 205, 304: YYMMDD */
#define MRD_LIST_SEX 2          /* 106, 206, 305: "F", "M" or "<" */
#define MRD_LIST_EXPIRYDATE 3   /* 107, 207, 306: YYMMDD */
#define MRD_LIST_ISSUINGSTATE 4 /* 101, 201, 301 */
#define MRD_LIST_NATIONALITY 5  /* 104, 204, 307 */
#define MRD_LIST_CARDOPTIONAL 6 /* 303: the optional data of a card's first line */
#define MRD_LIST_OPTIONAL 7     /* 108, 208, 308: that of the second line */
#define MRD_LIST_CARDNUMBER 8   /* 302 */
#define MRD_LIST_SECONDLINE 9   /* 109, 309: up to 50 whole lines that agree with the composite check digit */
#define MRD_LISTS 10

#pragma pack(push, 1)

/* One reading of a field, without its check digit: capitals, digits, the filler "<", and "?" for what was not read. */
typedef struct MRDResultEntry {
    uint32_t nCode;   /* as above; 102, 202 or 310 for a part of the name */
    uint32_t nLength; /* without the zero that ends the text */
    char *pText;
} MRDResultEntry;

typedef struct MRDResultList {
    int32_t nCount;
    MRDResultEntry *pFirst; /* the others follow it; null without any */
} MRDResultList;

/* What stands between the fillers of the name, surnames first. */
typedef struct MRDNamePartRef {
    uint32_t nEntryCount;
    MRDResultEntry *pFirst;
} MRDNamePartRef;

typedef struct MRDResultRecord {
    uint8_t byReadChip; /* set by the caller: 1 asks for the chip of a passport, 0 for the zone alone */
    uint8_t byChip[12]; /* the chip reader's own; zeros otherwise */
    uint32_t nForm;
    uint32_t nNamePartCount;
    MRDNamePartRef *pNamePart;
    MRDResultList List[MRD_LISTS];
    MRDResultEntry *pEntry; /* the three blocks that all this lies in */
    MRDNamePartRef *pNamePartBuf;
    char *pTextPool;
} MRDResultRecord;

#pragma pack(pop)

/* Finds the zone in the region of a page of GRAYIMAGE or COLORIMAGE, whichever way up it lies, and reads it. Reads
 * InImage.XRes, which counts for both directions: 200 dpi or more, usually 300. The zone must lie within an inch of an
 * edge, fill half of that edge, and be skewed by no more than a few degrees; so crop the scan to the document. A card
 * must be cropped: three lines are looked for only on a page below 3.75 by 2.5 inches, and two on any other. On a dark
 * backing it must be straightened too, as DeskewCrop does with AUTOCROP_CROP and ROTATE_DESKEW: from half a degree of
 * skew on, the backing that is left below the zone is often taken for the third line, and then no zone is found.
 * The record is the caller's. Once the arguments are accepted, all of it but byReadChip is cleared and filled; what it
 * then points to is given back with MachineReadableDetectionFreeMemory, whatever the result, before it is used again.
 * A field has one entry for each reading that passes its check digit or is a known country, and none where no reading
 * does. Names, and the optional data of visas and cards, have no test: every doubtful character multiplies their
 * entries, and in optional data every "0" and "O" is doubtful.
 * Germany's "D<<" passes as no country, so such a document lacks issuing state, nationality and whole line (109, 309).
 * A zone of two lines of another form that has a "P" or "V" among its first ten letters, such as "I<VNM", may be taken
 * for a passport or visa, with most fields missing.
 * With status SS_MODULEFAILED: ERR_NOTSUPPORT when no zone is found, also in other scan modes and on too large a page;
 * ERR_LOWMEMORY also for a zone of which nothing can be read; ERR_ENGINE before InitializeLib, or when that has found
 * no sound file "MRDAllDatabase", which it looks for in the current folder and then beside the library. pStatus must
 * not be null, and BitsPerPixel must fit the scan mode.
 * The chip is read by "MRTDReader.dll" of another maker, whose record then replaces that of the zone. If that fails,
 * the zone stays, the status is 0, and the result is ERR_NOTSUPPORT for what is no passport, ERR_ENGINE without number
 * or dates, ERR_LOADLIBRARY without the chip reader, or else that one's own code.
 * Any number of threads may call at once; they wait for one another only at the chip reader. */
QM_API int32_t MachineReadableDetection(const uint8_t *pSrc, MRDResultRecord *pDes, NIDATA *pNi, void *pReserved,
                                        int32_t *pStatus);

/* Frees what the record points to, and clears it from nForm on. Records may be freed in any order, those of a chip
 * before the last TerminateLib. Null and a cleared record are fine. 0, or ERR_EXCEPTION for a wild pointer. */
QM_API int32_t MachineReadableDetectionFreeMemory(MRDResultRecord *pDes);

/* ---- Support ---- */

/* Sends BodyLen bytes, such as a debug log, by plain HTTP; szLog is their kind and szFile their name on the server, and
 * neither may be null. The server is szIP (four numbers with dots) at unPort or, without such an address, the setting
 * UPLOADHOST; without either nothing is sent. It waits for the network, and only the log tells of a failure. */
QM_API void Fenra_UploadData_Interface(const void *pBody, int32_t BodyLen, const char *szLog, const char *szFile,
                                       const char *szIP, uint16_t unPort);

#endif

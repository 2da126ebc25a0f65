/* Quillmarch: document-image processing for production scanners. The whole public interface; also plain C.
 *
 * Most exports are called alike:
 *
 *     lResult = Export(pSrc, &pDes, &ni, NULL, &lStatus);
 *
 * with the page, the address of the result, the record that describes both, and a status. The result is 0 or one of
 * the ERR_ codes. The status tells what an export found, or why it failed, and may be null unless an export says
 * otherwise. Pass null for pReserved and pUnused. Any thread may call that has 256 KB of stack to spare.
 *
 * Begin with a record of zeros; fill InImage, and the fields of OutImage that the export names. After a step that
 * makes a page, fill InImage anew from OutImage, which then describes the page.
 *
 * What *pDes may be, where an export does not say otherwise:
 *   null                      the result comes in a new block, which you give to FreeMemory
 *   a block of the library    the result is written there, also over the source; it grows where it must, so that
 *                             *pDes may change
 *   your own memory           the result is written there and must fit: the library cannot know its size
 * After a failure *pDes may hold the page of an earlier step. It is still yours to free.
 *
 * docs/driver.md follows a sheet from the scanner to the file, docs/limits.md tells what each export cannot do (look
 * there when a page came out wrong), and docs/settings.md lists the settings. */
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
    uint8_t DropThreshold;   /* for AdvColorDrop usually 30, for AdvColorDrop2 usually 10 */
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
    uint8_t DropThreshold;   /* for AdvColorDrop usually 30, for AdvColorDrop2 usually 10 */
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
    NIADJUSTMENT AdjCrop;     /* added round a cropped document; usually -XRes / 25 */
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

/* Start and end. Calls are counted: the first InitializeLib starts the library, the last TerminateLib ends it and drops
 * runs, streams and waiting pages; results that were handed out stay yours. Let the calls on other threads end before
 * the last TerminateLib.
 * The three starts do the same: reserved arguments are not read, and *punResult, unless null, becomes 0. They return 0
 * or ERR_LOWMEMORY. */
QM_API int32_t InitializeLib(const char *szReserved);
QM_API int32_t InitializeLibEx(const char *szReserved, uint32_t *punResult);
QM_API int32_t InitializeLibEx2(const char *szReserved, void *pReserved, int32_t nReserved1, int32_t nReserved2,
                                uint32_t *punResult);
QM_API int32_t TerminateLib(void);

/* The library's memory, results included, comes from these functions from now on. Call it before InitializeLib or after
 * TerminateLib. Returns 1 when they are taken. Four nulls bring the library's own heap back; with only some of the
 * four, nothing can be allocated until the next call. Both return 0.
 * WARNING: an allocator that gives large blocks back to the system each time, as plain malloc does, makes large pages
 * several times as slow. */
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

/* Gives back a block that the library handed out. Always 0. Any other address is left alone, or goes to your allocator
 * while one is installed. Large blocks are kept for the next page (docs/driver.md, "Who owns which memory"). Set your
 * pointer to null afterwards: as a *pDes it would name memory that may be another page's by then. */
QM_API int32_t FreeMemory(void *pBlock);

/* ---- Black and white ---- */

/* Turns a gray or colour page into black and white, by a threshold that follows paper and print.
 *   takes     8 or 24 bits, from pSrc on, and InImage.XRes
 *   asks      OutImage.OutMode must have BWIMAGE: without it the call succeeds and writes nothing. OutImage.BW: Mode,
 *             Sensitivity, ColorFilter, Compression, BytesPerLine and BackgroundColor
 *   *pDes     your page of BW.BytesPerLine times InImage.Line bytes, also pSrc. With a Compression a new block with the
 *             Group 4 result takes its place, and the old one is freed if it came from the library. While an
 *             allocator of yours is in force (SetAllocFunctions), the old one must come from that
 *   status    SS_CONVERSIONFAILED with result 0: the page could not be made
 *   writes    OutImage.ImageWidth (8 times BW.BytesPerLine) and ImageHeight; for Group 4 the three BW.G4Size bytes;
 *             InImage.BackgroundColor, so set that anew before the next step
 * Take (Pixel + 7) / 8 as BW.BytesPerLine, and 255 as BW.BackgroundColor: the last byte's spare pixels get that colour,
 * and 0 makes a black bar of them. BWMODE_DYNAMIC2 also reads shaded text that the usual method blackens. */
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

/* InImage.BackgroundType. The first two count where InImage.BackgroundColor is below 64, or 240 and more. Only a level
 * below 24 also saves a page that fills its scan. */
#define BACKING_USERDEFINED 0x01 /* that level is trusted more than a measurement far from it */
#define BACKING_NONUNIFORMBLACK 0x02
#define BACKING_BOTTOMONLY 0x04 /* sheets begin in the first row of the scan: the backing shows below them */
#define BACKING_NONUNIFORM 0x08 /* its level and colour are no guide, for this page and all later ones */

/* OutImage.BadPixelRemoval. It is read with the first page that the process crops. */
#define BADPIXELS_FILL 0x01     /* columns of dead sensor elements are filled from their neighbours */
#define BADPIXELS_ADAPTIVE 0x02 /* a stricter search for them */

/* Finds the sheet on a scan, sets it straight and cuts it out.
 *   takes     the region of a gray or colour scan of 50 dpi or more, with some backing above the sheet; make black
 *             and white gray first
 *   asks      OutImage.AutoCrop, Rotate, and AdjCrop for a margin, in pixels that count in whole steps of 1/100 inch (a
 *             negative one cuts off one step less than it says); EdgeCleanup for dark borders, which EDGE_AUTOMODE
 *             paints over as deep as Edge says (all 0: as the setting EdgeCleanup says). Gray.BackgroundColor, or
 *             Color.BackgroundColorR, G and B, fill what lies outside the scan
 *   *pDes     best null, as the page may be larger than the scan. It comes packed, in the size OutImage.ImageWidth x
 *             ImageHeight. Gray stays gray. Colour stays colour, and gets the layout of OutImage.OutMode if that is one
 *             for colour
 *   pDocInfo  may be null; gets the skew
 * A scan on which no sheet is found comes back whole, with result 0.
 *
 * WARNING: a sheet that fills its scan shows no backing, and the cut can then go THROUGH PRINT, with result 0. With a
 * black backing set InImage.BackgroundColor to 20, whatever its true level, and BackgroundType to BACKING_USERDEFINED:
 * such a page then loses some 2 mm at each edge, and what AdjCrop cuts off.
 *
 * Pages whose InImage.CurPages counts up from 1 make a run, and its first sheet tells the backing. There is one run for
 * the whole process. docs/driver.md explains runs, the two sides of a sheet and carrier sheets. On a FLATBED scan the
 * same call finds several documents: see there. */
QM_API int32_t DeskewCrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus);

/* DeskewCrop in two calls, for a sheet feeder whose pages follow one another in one stream of lines: a skewed sheet
 * reaches into the lines after its page. JpegCropCont is easier to use, also for raw pages.
 * This one analyses a page. It writes the size to expect, pDocInfo and, into *plSrcRequestLines, how many of the
 * following lines the sheet's lowest corner needs; above 400 dpi none. It does not touch *pDes. The read-out must come
 * next, with no other crop of any thread between them. Null for both pSrc and pDes ends the run; pNi and
 * plSrcRequestLines are needed even then. */
QM_API int32_t DeskewCropCont(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus,
                              int32_t *plSrcRequestLines);

/* Hands out the page analysed last, once; pSrc and the record are those of that call.
 *   pSrcRequest       the following lines, as wide and as far apart as those of the page, or null; InImage.x counts for
 *                     them too. They are kept as the beginning of the side's next page, WHICH THEREFORE STARTS AFTER
 *                     THEM
 *   lSrcRequestLines  their number: as many as were asked for, or fewer where the stream has ended
 *   *pDes             as for DeskewCrop; no larger than the record then says */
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

/* DeskewCrop with InImage.ScanType FLATBED finds the documents on the glass, up to 254, and hands out the first.
 *   takes     the region of a GRAYIMAGE of 8 bits or a COLORIMAGE of 24. Documents are lighter than the backing, lie
 *             half an inch apart, and 2 mm from the edge of the scan
 *   asks      InImage.BackgroundColor must be the true level of the backing: up to 60 for a black one, some 80 to 130
 *             for a gray one; above 150 the result is ERR_NOTSUPPORT. AUTOCROP_FIXED_SIZE, EdgeCleanup, fill colour and
 *             OutMode count as for a sheet, AdjCrop in single pixels, and Rotate as below
 *   *pDes     a new block always; a block of the library that stood there is freed, ALSO IF IT IS THE SCAN
 *   status    how many more wait for GetMultipleImage, until the next flatbed scan is cropped or measured
 * A scan whose documents cannot be told from the backing comes back whole: turned as asked, but not straightened.
 *
 *   OutImage.Rotate           with any bit in AutoCrop                     with an AutoCrop of 0
 *   ROTATE_NONE               the upright box round each document          the document, straight and cropped
 *   ROTATE_DESKEW             each document, straight and cropped          the whole scan, straight
 *   ROTATE_DESKEW_BY_PRINT    as ROTATE_DESKEW, with the print upright     likewise
 *   ROTATE_DESKEW_90 to _180  each box, turned counter-clockwise           the whole scan, turned counter-clockwise
 *   any other                 each document, straight and cropped          likewise */

/* ---- Two sides in one image ---- */

/* OutImage.Merge2Side. The first side is the front, or the rear where a carrier sheet lay the other way round. With
 * MERGE_VERTICAL one side is upside down, as when a sheet is unfolded along its bottom edge: from Merge2Side the
 * second, from the crop exports the first. */
#define MERGE_SIDES 0x01   /* the first side to the left of the second */
#define MERGE_REAR_90 0x02 /* Merge2Side only: the rear is turned clockwise before it is joined */
#define MERGE_REAR_270 0x04
#define MERGE_REAR_180 0x06
#define MERGE_FIXED_ORDER 0x08    /* the front is first, however the carrier sheet lay */
#define MERGE_REAR_FIRST 0x10     /* with MERGE_FIXED_ORDER: the rear is */
#define MERGE_TURN_EACH_SIDE 0x20 /* OutImage.Rotate turns the sides, not the whole image; includes MERGE_NO_FLIP */
#define MERGE_NO_FLIP 0x40        /* with MERGE_VERTICAL: neither side is upside down */
#define MERGE_VERTICAL 0x80       /* the first above the second, and one of them upside down */

/* Crops the two sides of a sheet and joins them: the halves of a folded A3 page, or both sides of a card.
 *   takes     pSrc the front and pSrc2 the rear of a DUPLEX scan, both gray or both colour, of 50 dpi or more. One
 *             record describes both, with InImage.x and y 0. The sheet may lie in a carrier sheet
 *   asks      MERGE_SIDES in OutImage.Merge2Side, and otherwise as for DeskewCrop. InImage.CurPages of 2 or less begins
 *             a run. Without both AUTOCROP_CROP and straightening the backing is painted over
 *   *pDes     as for DeskewCrop
 *   status    SS_NOTHINGFOUND with result 0 for sides as small as a card: EDGE_AUTOMODE cleaned nothing
 * The shorter side is widened to the other by up to two inches of its scan, and then padded in the fill colour. With
 * MERGE_TURN_EACH_SIDE a fixed angle turns the front alone, and a turn by the print each side by its own. Null for all
 * three buffers ends the run. */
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

/* Tells where the documents of a FLATBED scan lie, for a preview, or how large a fed sheet is and how askew.
 *   takes     what DeskewCrop takes, and flatbeds with a lighter backing. On a white one (InImage.BackgroundColor of
 *             200 and more) only what is darker than level 110 counts as a document, in an upright box with the angle 0
 *   asks      OutImage.AutoCrop and AdjCrop
 *   *pDes     your memory for *plMaxPagesBufferIn records, at least 1; the first Index is 0 or DOCPLACE_IDCARD
 *   status    the number of documents, or SS_MOREDOCUMENTS, with result 0, when there are more than records. Where none
 *             is found, the one record describes the whole region
 * A fed sheet is measured as the first page of a run, and the call ends the run in hand: do not measure sheets while
 * others are being cropped. Documents that waited for GetMultipleImage are dropped.
 * WARNING: with bit 28 of the debug level and the setting UPLOADHOST, THE SCAN ITSELF is sent to that server. */
QM_API int32_t DeskewCropOnlyDetectAngle(const uint8_t *pSrc, DocPlace **pDes, NIDATA *pNi,
                                         const int32_t *plMaxPagesBufferIn, int32_t *pStatus);

/* The same for a scan in 1 to 30 bands (for a fed sheet also more), which the record describes as one image; lines
 * below its region are left out. ERR_ILLEGALINPUTBUFFER for a band that is null or empty, and for too few lines. The
 * scan is never sent. For a fed sheet OutImage.AdjCrop does not count. */
QM_API int32_t DeskewCropOnlyDetectAngle_MB(int32_t lBands, const MULTIBANDIMAGE *pBands, DocPlace **pDes, NIDATA *pNi,
                                            const int32_t *plMaxPagesBufferIn, int32_t *pStatus);

/* ---- Another backing ---- */

/* Paints the backing round the documents in OutImage.Gray.BackgroundColor, or Color.BackgroundColorR, G and B.
 *   a fed sheet      is also cropped and turned, just as by DeskewCrop
 *   a FLATBED scan   of 8 or 24 bits keeps its size, and its documents stay where they lie. InImage.BackgroundColor
 *                    must be below 128. With AUTOCROP_FIXED_SIZE the result holds the box of the first document.
 *                    Between several documents it is painted only with AUTOCROP_SEVERAL_DOCUMENTS
 * The result is packed, in the size OutImage.ImageWidth x ImageHeight. For a flatbed pDocInfo is not written. */
QM_API int32_t SwitchBackground(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus);

/* ---- Fan-fold paper ---- */

/* OutImage.ContFormPaper: what is sought near the end of a page; any other value seeks nothing. The setting CFPCutMode,
 * 0 to 2, takes its place. */
#define FORMPAPER_CUT_AT_GAP 1         /* rows without print */
#define FORMPAPER_CUT_AT_PERFORATION 2 /* a dotted line across the paper */

/* Cuts endless paper into pages. Each call takes one strip and gives at most one page, so strips should be shorter than
 * a page. Nothing is straightened.
 *   pSrc          a strip: the region of a gray or colour scan of 50 dpi or more and at least an inch wide, all of one
 *                 width and resolution. Front and rear are two streams, told apart by InImage.ScanType and CurPages
 *   fPaperLength  the length of a page, 1 to 20 inches, usually 11 or 12
 *   lHolesNum     the sprocket holes along one margin of a page, 5 to 49, usually two to the inch; else none are sought
 *   fOverlappedT, fOverlappedB    0 to 1 inch, repeated from the pages before and after
 *   asks          OutImage.ContFormPaper for the kind of cut; where it is not found, a page ends between two holes or
 *                 after fPaperLength. With neither a cut nor holes all rows that have come in make one page.
 *                 AUTOCROP_CROP cuts the backing off left and right. InImage.BackgroundColor is its level, give or take
 *                 16
 *   *plDoGetImage 1 when there is a page (it may be null): packed at *pDes, in the size OutImage.ImageWidth x
 *                 ImageHeight, which else are 0. Your own memory needs room for 22 * InImage.YRes + 32 rows
 *   status        SS_NOPAGEFINISHED as long as the stream lasts, with or without a page
 *   errors        a wrong size, length or depth leaves the stream as it is; after a failure in the work the next strip
 *                 begins a new one
 * Set lFinished with the last strip, and call on with lFinished and a null pSrc until the status is another one.
 * SS_NOTHINGFOUND then means that no page had come out, and all that came in is the page. A page comes out when three
 * more inches have arrived.
 * A null pSrc with a null pDes drops the side's stream, a null pNi both. DO THAT WHEN A JOB IS BROKEN OFF: its rows
 * would join the next one, and shift every page. */
QM_API int32_t ContFormPaper(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, int32_t *plDoGetImage, int32_t *pStatus,
                             int32_t lFinished, float fPaperLength, int32_t lHolesNum, float fOverlappedT,
                             float fOverlappedB);

/* ContFormPaper, on the same two streams, with JPEG strips, JPEG pages or both.
 *   in     with JPEGACCESS in InImage.ScanMode the strip is a whole JPEG stream of *pulJFIFSize bytes. InImage then
 *          gets its size, depth and resolution; keep them for the calls without a strip. The region reaches from
 *          InImage.x and y to the picture's end
 *   out    with JPEGCOMPRESSION in OutImage.Gray or Color a page comes as a stream of *pulJFIFSize bytes, and
 *          OutImage.OutMode is JPEGACCESS. If the encoding fails the raw page stays there
 * pulJFIFSize may be null where nothing is JPEG. */
QM_API int32_t ContFormPaperJpeg(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, int32_t *plDoGetImage,
                                 int32_t *pStatus, uint32_t *pulJFIFSize, int32_t lFinished, float fPaperLength,
                                 int32_t lHolesNum, float fOverlappedT, float fOverlappedB);

/* ---- Edges and corners of a cropped page ---- */

/* OutImage.EdgeCleanup, bits. The fill colour is the background colour in OutImage.BW, Gray or Color, by the source.
 * DeskewCrop knows only EDGE_AUTOMODE, EDGE_AUTOTEARMODE and the two for identity cards. */
#define EDGE_FIXMODE 0x01             /* the bands OutImage.Edge, in pixels, get the fill colour */
#define EDGE_AUTOMODE 0x02            /* dark borders are found and painted over; not with EDGE_FIXMODE */
#define EDGE_TAIWANIDCARD 0x04        /* an identity card is cut out of its pouch; colour pages only */
#define EDGE_TAIWANIDCARDBORDER 0x0C  /* with 0.1 inch round it; EdgeCleanup takes it for EDGE_TAIWANIDCARD */
#define EDGE_FILLROUNDCORNER 0x10     /* dark backing in the round corners of a card gets the fill colour */
#define EDGE_FILLCORNER 0x20          /* in corners of any shape */
#define EDGE_DETECTDOCUMENTCOLOR 0x40 /* the page's own colour takes the place of the fill colour */
#define EDGE_AUTOTEARMODE 0x82        /* EDGE_AUTOMODE for torn edges */

/* Cleans the edges of a page: first a card is cut out, then either dark borders go, or corners and bands are filled.
 *   takes     the region of a gray or colour page, for EDGE_FIXMODE also of a black-and-white one
 *   asks      OutImage.EdgeCleanup; InImage.BackgroundColor, the level of the backing; Edge, how deep borders are (0.02
 *             to 0.5 inch, and those up to 3 mm deeper go as well; all four 0: any depth); EdgeAutoModeFactor, -10 to
 *             10, to make less or more count as dark
 *   *pDes     the page, packed, in the size OutImage.ImageWidth x ImageHeight; left alone where no mode does anything
 *   status    SS_NOTHINGFOUND when the last step left the page as it was
 * A page in which no identity card is found stays whole, with status 0. The rear of a DUPLEX card comes out in the size
 * of its front, unless OutImage.AutoCrop has AUTOCROP_SIDES_APART. */
QM_API int32_t EdgeCleanup(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* OutImage.DetectDogEar: corners to leave out, and the smallest fold that counts, in steps of 0.08 inch. */
#define DOGEAR_NOT_TOPLEFT 0x80
#define DOGEAR_NOT_TOPRIGHT 0x40
#define DOGEAR_NOT_BOTTOMLEFT 0x20
#define DOGEAR_NOT_BOTTOMRIGHT 0x10
#define DOGEAR_LENGTH 0x0F /* 0 looks for nothing */

/* Tells whether a corner of a cropped gray or colour page is folded over, so that the backing (InImage.BackgroundColor)
 * or the fill colour shows there: then the status is SS_DOGEAR. Ask it before EDGE_AUTOMODE, also that of the crop,
 * which paints over part of a fold. */
QM_API int32_t DetectDogEar(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Enhancement ---- */

/* OutImage.Filter */
#define FILTER_BLUR 1
#define FILTER_SHARPEN 2
#define FILTER_UNSHARPMASK 3 /* sharpens edges, and leaves the grain of the paper alone */

/* Filters the region of a gray or colour page by OutImage.Filter, with the strength OutImage.Mask (0 copies, 15 is the
 * most); the resolution decides how far the filter reaches. The result has the format and the BytesPerLine of the
 * source. Any other Filter succeeds and leaves *pDes alone. */
QM_API int32_t DoFilter(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Removes specks from a black-and-white page: each pixel becomes white that has at most OutImage.DespeckleLimit black
 * pixels, itself among them, within OutImage.DespeckleSize pixels. With OutImage.DespeckleMode 0 the page is inverted
 * first, and comes out inverted. The result has OutImage.BW.BytesPerLine bytes a line, (Pixel + 7) / 8. */
QM_API int32_t DoDespeckle(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* OutImage.Gray.Mode; from 2 on the tones stay as they are */
#define GRAYMODE_DOCUMENT 0
#define GRAYMODE_PHOTO 1

#define GRAYOPTION_AUTOCONTRAST 51

/* Makes good gray of a page: white paper and dark print, or a photo with its full range of tones.
 *   takes     8 or 24 bits
 *   asks      OutImage.Gray: ColorFilter (0 luminance, 1 red, 2 green, 3 blue), Mode, and BackgroundLevel, from which
 *             on a document is white at the latest (0 stands for 230)
 *   *pDes     your page of Pixel times Line bytes, also pSrc
 *   plOption  null, or a GRAYOPTION
 * A colour photo with COLORFILTER_CUSTOM is made as by AdvColorDrop, and needs GRAYIMAGE or BWIMAGE in
 * OutImage.OutMode. */
QM_API int32_t GrayQuality(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const int32_t *plOption, int32_t *pStatus);

/* GrayQuality with GRAYOPTION_AUTOCONTRAST: a document's paper and print are found as the peaks of its histogram. */
QM_API int32_t AutoContrast(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* MagnificationParameters.Algorithm */
#define MAGNIFICATION_FEEDER 1
#define MAGNIFICATION_FLATBED 2

/* Corrects the scale of a page of 8 or 24 bits by the calibration that InitializeLib found in the library's folder (see
 * docs/settings.md). Without one for its resolution the result is a copy. InImage.ScanMode is GRAYIMAGE or COLORIMAGE
 * with no other bit. *pDes receives a new block, whatever it held. pStatus must not be null. */
QM_API int32_t ImageMagnification(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi,
                                  const MagnificationParameters *pParameters, void *pReserved, int32_t *pStatus);

/* Measures a gray scan of the calibration chart at 150, 200, 300, 400 or 600 dpi, and writes NuvarIMPD.ini and the file
 * of that resolution into the current folder, for you to copy into the library's. ERR_ENGINE when there is no grid or
 * the files cannot be written. pStatus must not be null. */
QM_API int32_t ImageMagnificationProofread(const uint8_t *pSrc, NIDATA *pNi, const ProofreadParameters *pParameters,
                                           void *pReserved, int32_t *pStatus);

/* Makes several pages of one scan, which then wait for GetMultipleImage; the status tells how many.
 *   of 24 bits    a gray page by OutImage.Gray and a black-and-white one by OutImage.BW, also in Group 4, as the bits
 *                 GRAYIMAGE and BWIMAGE of OutImage.OutMode ask
 *   of 8 bits     the black-and-white one, never compressed
 * The gray page comes raw, whatever Gray.Compression says, and a colour page is not made: it is the scan itself. Give
 * either to JpegEncoder.
 * The three BW.G4Size bytes are written by this call, not by GetMultipleImage.
 * Pages of an earlier call that were not fetched are dropped, whichever thread made them. */
QM_API int32_t MultiStream(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Hands out a page that waits, first those of MultiStream and then those of a flatbed scan; the status tells how many
 * are left.
 *   asks      OutImage.OutMode: the kind of page that MultiStream made, or 0 for the next, whose kind is written there
 *   writes    OutImage.ImageWidth and ImageHeight. A black-and-white page has ImageWidth / 8 bytes a line
 *   *pDes     SET IT TO NULL to keep the page before: a block of the library is written over, or freed for the next
 *             document of a flatbed
 *   pAngle    may be null; gets the skew of a flatbed's document in degrees, clockwise
 * When nothing waits, SS_NOTFOUND comes with ERR_ENGINE, and *pDes becomes null without being freed; with ERR_BADVALUE
 * there are pages, but none of that kind. */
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

/* Evens out or replaces the background of a page and keeps its print.
 *   takes     the region of a gray or colour page, cropped, an inch or more each way
 *   asks      OutImage.BackgroundSmooth; Mask, the sensitivity from 0 to 5, usually 3 (4 with BGPFILLALL or
 *             BGPFILLWITHPAPER replaces everything that is not print); the fill colour in Gray or Color. On a page with
 *             shaded rows only BGPFILLWITHPAPER leaves no speckles; the paper then keeps its own colour
 *   *pDes     the page, with the format and the BytesPerLine of the source
 *   status    SS_NOTHINGFOUND for a region that is too small, which comes back as it is */
QM_API int32_t BackgroundProcess(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Dropping and keeping colours ---- */

/* These four take a colour page from pSrc on and make the kind of page in OutImage.OutMode, by the settings of that
 * kind in OutImage.BW, Gray or Color. AdvColorDrop and AdvColorKeep make gray and black and white only: with another
 * OutMode THEY SUCCEED AND WRITE NOTHING. The result is packed, in the size OutImage.ImageWidth x ImageHeight. *pDes is
 * your page, which may be pSrc; null gives ERR_LOWMEMORY unless it is allowed below. Black and white has lines of
 * OutImage.BW.BytesPerLine (0: chosen and written back), by the dynamic threshold with BWMODE_DYNAMIC and else by
 * BW.Threshold; the three dropouts also give it in Group 4, as lThreshold does. */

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

/* Makes gray or black and white of 24 bits, without one colour, as of a form's print.
 *   a channel's ColorFilter    pixels in which it is ahead of both others by more than DropThreshold become white
 *   COLORFILTER_CUSTOM         drops RDropValue, GDropValue and BDropValue, give or take DropTolerance degrees of hue,
 *                              but no print that is much darker; on gray they become Gray.BackgroundColor
 * Gray is white from Gray.BackgroundLevel on, so 0 makes all of it white, and is improved by Gray.Mode. Without
 * ADVDROP_ON, gray and the dynamic threshold take the filter's channel as it is. The dynamic threshold writes
 * InImage.BackgroundColor. */
QM_API int32_t AdvColorDrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Drops colours from 24 or 32 bits, also by itself. ColorFilter and AdvDrop choose how:
 *   COLORFILTER_CUSTOM         the first colour of pColorList (red, green, blue; white ends the list), and the fewer of
 *                              its neighbours the higher DropThreshold is, 0 to 20. Else the list may be null
 *   COLORFILTER_NONE, or ADVDROP_ON alone    is AdvColorDrop
 *   ADVDROP_FAST, ADVDROP_QUALITY    measure the paper, and draw what is not the form as ink on white. DropThreshold is
 *                              0 to 20, usually 10. *pDes may be null. Black and white is always dynamic, in Pixel / 8
 *                              bytes a line. BW.Threshold, BW.Sensitivity, Gray.Mode and Gray.ColorFilter are written.
 *                              For black and white with ADVDROP_QUALITY set Gray.DropThreshold to 10 as well: any
 *                              other value darkens faint writing and what is left of the form
 *   a colour result            has 24 bits. Of a channel's filter ADVDROP_ON alone is the fast automatic dropout; with
 *                              ADVDROP_FAST or ADVDROP_QUALITY the pixels in which the channel is ahead become white,
 *                              and *pDes must be your page
 * Above 300 dpi both ways the work is done at 300 dpi and scaled back; *pDes may then be null for gray and colour, and
 * black and white has (Pixel + 7) / 8 bytes a line. SS_NOTHINGFOUND: the page was too small to look for colours or,
 * with ERR_ENGINE, they cannot be told from the paper. */
QM_API int32_t AdvColorDrop2(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pColorList,
                             int32_t *pStatus);

/* AdvColorDrop2 for gray and black and white, always at the page's own resolution. COLORFILTER_CUSTOM drops up to three
 * colours, each with a Tolerance of 0 to 100 and, for gray, the BackgroundLevel that its pixels get. Black entries are
 * taken out of the list, and DropNum is lowered. pColors must not be null. */
QM_API int32_t AdvColorDrop3(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, CustomColorStructure *pColors,
                             int32_t *pStatus);

/* The reverse of AdvColorDrop: one colour and dark print stay, and the rest becomes white, or Gray.BackgroundColor.
 * Gray.Mode and BW.Compression do not count. AdvDrop becomes ADVDROP_ON, and the filter of a channel
 * COLORFILTER_CUSTOM with its pure colour. */
QM_API int32_t AdvColorKeep(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Blank pages ---- */

/* Tells whether a page is blank: status SS_BLANKPAGE, else 0. Ask it of the cropped page, before BackgroundProcess.
 *   takes     black and white, gray or colour from pSrc on, 50 dpi or more. After a crop set InImage.BackgroundColor to
 *             0: with the level of a white backing a single line of print counts as blank
 *   asks      OutImage.BlankThreshold, 0 to 100, usually 50: the higher, the fainter and smaller the print that counts,
 *             and near 100 the grain of the paper too. Or OutImage.RefBlankSize: blank is what takes fewer bytes in
 *             Group 4. A photo, or paper shaded like one, must also do so when cut between its dark and light tones
 *   writes    InImage.BackgroundColor (0 for 60 and less, 255 from 180 on); the page's size into OutImage
 * ERR_FAILURE: the page cannot be judged, as one of a single gray. Keep it. */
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

/* Finds which way the print stands, and sets the page upright.
 *   takes     1, 8, 24 or 32 bits from pSrc on, straightened, and InImage.XRes and YRes. Without InitializeLib the
 *             result is ERR_NOTSUPPORT
 *   asks      OutImage.AOMode and AOArea. With ROTATE_BY_PRINT in OutImage.Rotate there is only the status, and pDes
 *             may be null
 *   *pDes     the page, in the size OutImage.ImageWidth x ImageHeight: packed after a quarter turn, else with the
 *             BytesPerLine of the source. For black and white OutImage.BW.BytesPerLine tells it
 *   status    by how much the print was turned clockwise, SS_ORIENTATION0 to SS_ORIENTATION270, or SS_NOTHINGFOUND, and
 *             the page then comes out as it stands
 * It goes by the shapes of letters: heavy or blurred type and tables of figures can be misjudged. In black and white a
 * turned page has the padding of its lines as a bar along one side: give it lines of (Pixel + 7) / 8 bytes, with white
 * spare bits. */
QM_API int32_t AutoOrientation(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* The same status without a page, always by the library's own engine. InImage.ScanMode says what the pixels are. The
 * four bytes at *pDes, a new block where that is null, receive the angle in 1/128 degree as an int32_t, -1 for none. */
QM_API int32_t AutoOrientationOnlyDetectAngle(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved,
                                              int32_t *pStatus);

/* ---- What kind of page it is ---- */

/* OutImage.OutMode: colour is what differs from the paper, so that tinted paper alone makes no colour page. */
#define AUTOCOLOR_BACKGROUND 0x4000

/* Tells whether a page needs colour, status SS_COLORPAGE or SS_BWPAGE, and converts one that does not. Use it on the
 * cropped page, after ColorRegistration: colour fringes count as colour.
 *   takes     24 bits
 *   asks      OutImage.ACThreshold, 1 to 99: the higher, the stronger and larger a colour must be. Other values take
 *             the setting of the scanner model, usually 37
 *   *pDes     null for the status alone, or your page, as large as the source, also pSrc. A colour page is copied there
 *             with its BytesPerLine. Any other is made gray as by GrayQuality if OutImage.OutMode has GRAYIMAGE, or
 *             black and white as by lThreshold if it has BWIMAGE, and the status is then 0. With BWMODE_FIXED it is
 *             made by BW.Threshold and ColorFilter, and the status stays SS_BWPAGE */
QM_API int32_t AutoColorDetection(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Chooses the resolution for a page of 8 or 24 bits that was scanned at 300 dpi: 200 from a length of 157 mm on, else
 * 300. That number is the status, and the page comes back in it, packed, as OutImage.OutMode says: BWIMAGE (white from
 * 128 on, with OutImage.BW.BytesPerLine), GRAYIMAGE (both by OutImage.Gray.ColorFilter) or COLORIMAGE; with any other
 * value there is no page. A gray page that is asked for in colour comes back as it is, with ERR_NOTSUPPORT.
 * OutImage.Option is cleared. */
QM_API int32_t AutoResolution(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Judges the region of a gray or colour page, less the bands OutImage.Edge, by its main colours. The status is
 * SS_DOCTYPE_1 (text on a mostly dark page), SS_DOCTYPE_2 (photo), SS_DOCTYPE_MIXED (also anything of the size of a
 * card), or 0 where nothing speaks for one of them, as with plain print on light paper. */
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

/* Decodes a gray or colour JPEG stream of *pulJpegSize bytes, whole or in strips.
 *   asks      OutImage.OutMode: COLORIMAGE, or a layout of four bytes. Gray stays gray
 *   *pDes     the lines, packed. With a null pDes only the headers are read
 *   writes    InImage, which then describes the whole picture. XRes and YRes are 0 where the stream names no
 *             resolution, as many do: set them before the next step
 *   strips    OutImage.JpegStripLines is a multiple of 16, and JpegStripStart the first line. While lines are left the
 *             picture stays open under the id in OutImage.InternalUse: pass the same stream and record again. The last
 *             strip closes it, and so does a call with null for both pSrc and pDes. 64 pictures can be open, and one
 *             more is ERR_FAILURE
 *   status    SS_ILLEGALDATA with result 0: the stream is cut or damaged but still gives a picture
 *   errors    ERR_NOTSUPPORT for a kind of JPEG that is not read, such as CMYK or 12 bits, and for a progressive stream
 *             that is cut off too early; ERR_ENGINE for no usable stream, or an id that is not open; ERR_BADVALUE for
 *             wrong strip lines */
QM_API int32_t JpegDecoder(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint32_t *pulJpegSize,
                           int32_t *pStatus);

/* The same, and fills *pEXIFImageInfo, unless that is null, with the stream's texts or with empty ones. An EXIF segment
 * that points outside the stream gives ERR_ENGINE with SS_ILLEGALDATA; the lines are in *pDes all the same. */
QM_API int32_t JpegDecoderEXIF(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, EXIFImageInfo *pEXIFImageInfo,
                               const uint32_t *pulJpegSize, int32_t *pStatus);

/* Encodes a page as a baseline JFIF stream.
 *   takes     the region of a page of 8, 24 or 32 bits, up to 65535 pixels a side, and its XRes and YRes
 *   asks      JPEGCOMPRESSION and a JPEGQuality in OutImage.Gray for 8 bits, else in OutImage.Color
 *   *pDes     the stream. A new block has 4 MB to spare behind it
 *   writes    *pulJFIFSize, its bytes; the size into OutImage, and JPEGACCESS into OutMode */
QM_API int32_t JpegEncoder(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulJFIFSize, int32_t *pStatus);

/* The same, with an EXIF segment that holds the two texts, unless pEXIFImageInfo is null. It adds up to 562 bytes. */
QM_API int32_t JpegEncoderEXIF(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const EXIFImageInfo *pEXIFImageInfo,
                               uint32_t *pulJFIFSize, int32_t *pStatus);

/* ---- Cropping pages that come in strips, raw or as JPEG ---- */

/* DeskewCrop of a page that comes as JPEG or raw, whole or in strips, and goes out as JPEG or raw.
 *   in        with JPEGACCESS in InImage.ScanMode a stream of ulSrcJFIFSize bytes, which gives size, depth and, if it
 *             names one, the resolution, in place of that in the record; else InImage.Line rows of 8, 24 or 32 bits.
 *             InImage.x and y must be 0
 *   out       a stream of *pulDesJFIFSize bytes where OutImage.Gray (for a gray page) or Color has JPEGCOMPRESSION;
 *             else packed rows. *plDesStripHeight tells the rows of this call, OutImage.ImageWidth and ImageHeight the
 *             size of the whole result. *pDes is as for DeskewCrop. pDocInfo may be null, pulDesJFIFSize too where the
 *             result is raw, and plDesStripHeight until the first output
 *   record    one for all calls of a page: OutImage.InternalUse, 0 at first, holds its id. 32 pages can be open, and
 *             one more is ERR_FAILURE. InImage describes the whole page afterwards: fill it in anew for the next
 *
 *   pSrc and pDes    the whole page, or its last strip, and the first output
 *   pSrc alone       a strip, as wide as those before it. A JPEG strip is a stream of its own; strips of one height, a
 *                    multiple of 16, are joined without being decoded
 *   pDes alone       more output, for as long as the status is SS_NOPAGEFINISHED, each JPEG strip as a stream of its
 *                    own. On a FLATBED a status above 0 counts the documents that wait, and each call gives the next
 *   neither          drops the page, which else stays open
 * Statuses are those of DeskewCrop, and SS_ILLEGALDATA with result 0 for a damaged stream that still gave a picture.
 * WARNING: a sheet of 42 inches or more, and a page for whose raster there is no memory, is cut without being
 * straightened, with result 0 and the angle 0. */
QM_API int32_t JpegCropEx(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, uint32_t *pulDesJFIFSize,
                          int32_t *pStatus, uint32_t ulSrcJFIFSize, int32_t *plDesStripHeight);
QM_API int32_t JpegCrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulDesJFIFSize, int32_t *pStatus,
                        uint32_t ulSrcJFIFSize, int32_t *plDesStripHeight);

/* The same for a feeder whose pages follow one another in one stream of lines: the easiest way to run one, with raw
 * strips as with JPEG. The first output call of a page may offer the first lines of the side's next page in
 * pSrcRequest, in the form of pSrc: a stream of ulSrcRequestJFIFSize bytes, or lSrcRequestLines raw rows. They complete
 * a corner of the sheet that reaches into them. The next page is still handed in from its first line on. */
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
 * the writing alone.
 *   takes     a BWIMAGE of 200 to 600 dpi, which may be skewed by some degrees. Make it from the channel in which
 *             coloured lines are darkest: a line that the threshold has broken stays in part
 *   asks      OutImage.LineTypeBeRemoved, and LinePixelLengthIn300dpi, the shortest line to remove in 1/300 inch: -1
 *             for 8 mm. 0 is a length, not a default
 *   *pDes     the page, with the size and BytesPerLine of the source; a new block has room for twelve such pages
 *   errors    ERR_ENGINE with SS_ILLEGALDATA: BytesPerLine, LineTypeBeRemoved or the length is out of range
 * The bars of barcodes stay, up to 50 mm long. WARNING: where a frame or a line touches them they go like other lines,
 * unless LinePixelLengthIn300dpi is above their length. */
QM_API int32_t FormLinesRemoval(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Page repair ---- */

/* The functions of this block work on Pixel x Line pixels from pSrc on; InImage.x and y do not count. The result has
 * the size of the source. All but ColorRegistration need pStatus, take a GRAYIMAGE of 8 or a COLORIMAGE of 24 bits, and
 * give packed lines. */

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

/* Finds punched holes within 19 mm of an edge of the image, so crop first.
 *   takes      50 dpi or more. InImage.BackgroundColor is the level that shows through a hole; 255 stands for the
 *              settings PHRBackgroundColorR, G and B
 *   pHoleList  is overwritten. It gets four new blocks with room for PHR_MAX_HOLES entries each, also when nothing is
 *              found; give them to PunchHoleRepair, or each to FreeMemory
 * pUnused must not be null. */
QM_API int32_t PunchHoleDetection(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *pReserved,
                                  int32_t *pStatus, PHRHoleList *pHoleList);

/* Fills the holes of a list, which you may have changed, from the paper around them. A box with right < left or
 * bottom < top is passed by. A success gives the four blocks to FreeMemory and sets their pointers to null; after a
 * failure they are still yours. */
QM_API int32_t PunchHoleRepair(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus,
                               PHRHoleList *pHoleList);

/* Finds the holes and fills them. OutImage.HoleSensitiveLevel runs from 1, which takes the most for a hole, to 21,
 * which takes the least; 0 is the usual 17, and PunchHoleDetection works at 11.
 * WARNING: on a white backing, and from level 9 down, print near the edges can go as well. */
QM_API int32_t PunchHoleRemoval(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Lifts the shadow along the binding of an open book, which may run down or across the scan, to the level of the paper
 * beside it. Curved lines stay curved.
 * WARNING: for scans of books only. On nearly any other page a rule or a margin passes for a binding. */
QM_API int32_t BookScanCorrection(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Makes most of the narrow coloured fringes gray that dark print gets from colours out of register. Takes 24 or 32
 * bits. Source and result are Line x BytesPerLine bytes, padding included, that of the last line too. */
QM_API int32_t ColorRegistration(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* ---- Patch codes and barcodes ---- */

/* Reads or draws a patch code: four bars along the leading edge, which part the jobs in a stack of paper. A type is
 * named by its status. With W for a wide bar and n for a narrow one, from the edge on:
 *     SS_PATCH1 to 10             WWnn WnnW WnWn nWWn nWnW nnWW WWWn WWnW WnWW nWWW
 *                                 1/8 and 1/16 inch, and a bar begins every 3/16 inch
 *     SS_KODAKPATCH1 to 4, T, 6   WWnn WnnW WnWn nWWn nWnW nnWW
 *                                 0.2 and 0.08 inch, with gaps of 0.08 inch
 *
 *   to read   plCreateType is null, or points to a value that is no type. pSrc is the region of a page of 1, 8, 24 or
 *             32 bits and 50 dpi or more, with the bars across it and within 4 inches of its first print; pDes is not
 *             used. The status is the type, 0 for a page without one, or SS_NOTHINGFOUND for one too small to look at
 *   to draw   *plCreateType is a type. Its sheet, InImage.Pixel x Line, comes packed at *pDes, with bars along all four
 *             edges and a caption; pSrc may be null. Make it 3.6 inches or more each way */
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

/* Reads the barcodes in an area of a page of 1, 8, 24 or 32 bits, through an engine of another maker, which does not
 * come with the library. An area that leaves the page is ERR_BADVALUE. *ppList is null, or a list of an earlier call
 * whose texts have been given back, which is used again. Give each Text and then the list to FreeMemory.
 * The result is 0, with *ppList as it was, also where nothing is found, no engine is installed or it crashes. */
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

/* Measures a straight, empty form, for a description to be made of it. Give it a scan: on a drawn page the boxes are
 * missed.
 *   pResult   byDetectMode is read. The lists are new blocks, which you give to FreeMemory. Hand in null pointers: a
 *             failure frees and clears what they hold, and success overwrites them
 *   errors    ERR_NOTSUPPORT: no filled area. ERR_ENGINE: no two corner marks along one edge, or they are not in line.
 *             ERR_LOWMEMORY is also the answer to a form without marks or without an outlined box, and to any other
 *             mode
 * Outlined boxes below 14 x 20 mm on A4, such as tick boxes, are not listed, and larger ones are often missed.
 * OMRMODE_LAYOUT fails where none is found: take OMRMODE_ALL_MARKS then.
 * With OMRMODE_LAYOUT a filled area counts when it shares a row or a column with another. Corner marks lie within an
 * inch of their corners; they are marks, with all four also every area that shares both a row and a column with others,
 * and the rest are labels. */
QM_API int32_t OMRAutoDetection(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, OMRDetectResult *pResult,
                                void *pReserved, int32_t *pStatus);

/* Warps a scanned form so that its marks lie where its description has them.
 *   pSrc      IS WRITTEN where szPath is a folder: the page is first straightened by its ruled lines
 *   szPath    the description. A file that ends in ".json", in pixels of the scan; or a folder of such files, of which
 *             the one is taken whose corner code and boxes fit best, scaled from its "resolution" to the page's
 *   *pDes     a new block, whatever it held: packed, gray or of 24 bits, white where the scan does not reach. After a
 *             failure it is null or as it was
 *   errors    of the page: ERR_NOTSUPPORT when no description fits, no four marks frame it, or its other marks lie
 *             elsewhere; ERR_ENGINE for unusable corner marks, which may lie within 1.25 inches of their corners. Of
 *             the description: ERR_ENGINE for a path that is neither kind or a folder without such files,
 *             ERR_LOADLIBRARY for a file that cannot be opened, -1 for a broken one
 * WARNING: with four marks only, nothing tells a torn, turned or foreign page, and it comes back distorted. Describe
 * every mark that is printed: corner and timing marks, and logos. The fields for answers may be described too, but not
 * alone: then a form is refused on which few of them are filled in.
 *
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
 *     ] */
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

/* What stands between the fillers of the name, surnames first. Nothing tells where the given names begin. */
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

/* Finds the machine-readable zone of a passport, visa or identity card, whichever way up it lies, and reads it.
 *   takes     the region of a GRAYIMAGE or COLORIMAGE of 200 dpi or more, usually 300, cropped to the document: the
 *             zone must lie within an inch of an edge and fill half of it. Three lines are looked for only on a page
 *             below 3.75 by 2.5 inches, a card, and two on any other
 *   *pDes     your record. All of it but byReadChip is cleared and filled; give what it points to back with
 *             MachineReadableDetectionFreeMemory, whatever the result, before it is used again
 *   errors    with SS_MODULEFAILED: ERR_NOTSUPPORT when no zone is found; ERR_LOWMEMORY also for a zone of which
 *             nothing can be read; ERR_ENGINE before InitializeLib, or when that has found no sound file
 *             "MRDAllDatabase", which it looks for in the current folder and then beside the library
 *   chip      read by "MRTDReader.dll" of another maker, whose record then replaces that of the zone. If that fails,
 *             the zone stays, the status is 0, and the result is ERR_NOTSUPPORT for what is no passport, ERR_ENGINE
 *             without number or dates, ERR_LOADLIBRARY without the chip reader, or else that one's own code
 * A field's entries are readings that pass its check digit or name a known country. A field without entries could not
 * be read. NAMES, AND THE OPTIONAL DATA of visas and cards, HAVE NO TEST: every doubtful character multiplies their
 * entries. pStatus must not be null. */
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

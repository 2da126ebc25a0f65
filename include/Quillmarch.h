/* Quillmarch: document-image processing for production scanners. The whole public interface; also plain C.
 *
 * An image export takes the page, the address through which it hands back its result, the record NIDATA that
 * describes both, and the address of a status. It returns 0 or one of the ERR_ codes. Result buffers belong to the
 * caller, who gives them back with FreeMemory. */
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
#define ERR_FAILURE (-4000)
#define ERR_LOWMEMORY (-4001)
#define ERR_NOTSUPPORT (-4002)
#define ERR_BADVALUE (-4003)
#define ERR_EXCEPTION (-4004)
#define ERR_ENGINE (-4005) /* an engine or a data file failed, or there was nothing to return */
#define ERR_ILLEGALINPUTBUFFER (-4007)
#define ERR_LOADLIBRARY (-4008) /* an outside library or a template file failed to load */

/* Status: what went wrong, or what was found */
#define SS_BWPAGE (-1001)
#define SS_COLORPAGE (-1002)
#define SS_BLANKPAGE (-1003)
#define SS_COLORONLY (-1004)
#define SS_BADSCANMODE (-1006)
#define SS_ILLEGALDATA (-1007)
#define SS_BITSUNSUPPORTED (-1008)
#define SS_NOTFOUND (-1009)
#define SS_ORIENTATIONFAILED (-1010)
#define SS_CONVERSIONFAILED (-1011)
#define SS_LOWMEMORY (-1012)
#define SS_BADRECORD (-1013)
#define SS_FUNCTIONUNSPPORTED (-1014)
#define SS_MODULEFAILED (-1015)
#define SS_ILLEGALINPUTBUFFER (-1018)
#define SS_ORIENTATION0 (-1019)
#define SS_ORIENTATION270 (-1020)
#define SS_ORIENTATION180 (-1021)
#define SS_ORIENTATION90 (-1022)
#define SS_MOREDOCUMENTS (-1023)
#define SS_NOTHINGFOUND (-1024)
#define SS_NOPAGEFINISHED (-1036)
#define SS_TAIWANIDCARDFRONT (-1038)
#define SS_TAIWANIDCARDREAR (-1039)
#define SS_OMRTEMPLATEFAILED (-1040)
#define SS_DOCTYPE_1 (-1041)
#define SS_DOCTYPE_2 (-1042)
#define SS_DOCTYPE_MIXED (-1043)
#define SS_DOGEAR (-1050)

/* InImage.ScanType */
#define FLATBED 0
#define SIMPLEX 1
#define DUPLEX 2
#define SIMPLEXREAR 3

/* InImage.ScanMode and OutImage.OutMode, low 7 bits. Black and white has 8 pixels a byte, the leftmost in the highest
 * bit, 1 for white. */
#define BWIMAGE 1
#define GRAYIMAGE 2
#define COLORIMAGE 4      /* red, green, blue */
#define COLORIMAGE_RGBX 8 /* red, green, blue, a fourth byte */
#define COLORIMAGE_XRGB 16
#define JPEGACCESS 0x80 /* the buffer holds a JPEG stream */

/* OutImage.BW.Mode */
#define BWMODE_FIXED 0
#define BWMODE_DYNAMIC 1
#define BWMODE_DYNAMIC2 10

/* OutImage.BW.Compression */
#define BWCOMPRESSION_NONE 0
#define BWCOMPRESSION_G4TIFF 1
#define BWCOMPRESSION_G4RAW 2

#pragma pack(push, 1)

typedef struct NIINIMAGE {
    uint8_t ScanType;
    uint8_t ScanMode;
    uint8_t BitsPerPixel; /* 1, 8, 24 or 32 */
    uint8_t Channels;     /* 1, 3 or 4 */
    uint16_t x, y;        /* where the region starts: pixels into the line, lines into the buffer */
    uint32_t Pixel, Line; /* width and height of the region */
    uint16_t CurPages;    /* page counter; duplex: odd front, even rear */
    uint16_t Reserved1;
    uint16_t XRes, YRes;   /* dots per inch */
    uint32_t BytesPerLine; /* from one line to the next */
    uint8_t Reserved2;
    uint8_t BackgroundColor; /* level of the backing behind the page */
    uint8_t Reserved3[4];
    uint8_t BackgroundType;
    uint8_t Reserved4;
} NIINIMAGE;

typedef struct NIBWOUTPUT {
    uint8_t Mode;
    uint8_t AdvDrop;
    uint8_t ColorFilter; /* 0 luminance, 1 red, 2 green, 3 blue, 4 the drop colour below */
    uint8_t DropThreshold;
    uint16_t BytesPerLine; /* 0: chosen and written back */
    uint8_t BackgroundColor;
    uint8_t Threshold;   /* of BWMODE_FIXED */
    uint8_t Sensitivity; /* of the dynamic threshold; 0 takes the setting of the scanner model */
    uint8_t Reserved[19];
    uint8_t Compression;
    uint8_t RDropValue, GDropValue, BDropValue, DropTolerance;
    uint8_t G4SizeHighByte, G4SizeMedianByte, G4SizeLowByte; /* written: bytes of the Group 4 output */
} NIBWOUTPUT;

typedef struct NIGRAYOUTPUT {
    uint8_t Mode;
    uint8_t AdvDrop;
    uint8_t ColorFilter;
    uint8_t DropThreshold;
    uint8_t BackgroundLevel;
    uint8_t BackgroundColor;
    uint8_t Compression;
    uint8_t Reserved1[9];
    uint8_t JPEGQuality;
    uint8_t RDropValue, GDropValue, BDropValue, DropTolerance;
    uint8_t Reserved2[13];
} NIGRAYOUTPUT;

typedef struct NICOLOROUTPUT {
    uint8_t BackgroundColorR, BackgroundColorG, BackgroundColorB;
    uint8_t AdvDrop;
    uint8_t ColorFilter;
    uint8_t Reserved1[33];
    uint8_t Compression;
    uint8_t JPEGQuality;
    uint8_t DropThreshold;
    uint8_t Reserved2;
} NICOLOROUTPUT;

typedef struct NIBANDS {
    uint16_t Left, Top, Right, Bottom;
} NIBANDS;

typedef struct NIADJUSTMENT {
    int16_t Left, Top, Right, Bottom; /* positive cuts more */
} NIADJUSTMENT;

typedef struct NIOUTIMAGE {
    uint16_t OutMode;
    uint8_t ACThreshold;
    uint16_t Option;
    NIBWOUTPUT BW;
    NIGRAYOUTPUT Gray;
    NICOLOROUTPUT Color;
    uint8_t Merge2Side;
    uint8_t Reserved1;
    uint8_t AutoCrop;
    uint8_t Rotate;
    uint32_t ImageWidth, ImageHeight; /* written: size of the result */
    uint32_t RefBlankSize;
    uint8_t Reserved2;
    uint8_t BlankThreshold;
    uint8_t Reserved3;
    uint8_t InternalUse; /* JPEG image id; the caller keeps it between strips */
    uint8_t BackgroundSmooth;
    uint8_t Filter; /* 1 blur, 2 sharpen, 3 unsharp mask */
    uint8_t Mask;
    uint8_t EdgeCleanup;
    NIBANDS Edge;
    NIADJUSTMENT AdjCrop;
    uint8_t DespeckleMode, DespeckleSize, DespeckleLimit;
    uint8_t AOMode;
    NIBANDS AOArea;
    uint16_t JpegStripStart, JpegStripLines;
    uint8_t LineTypeBeRemoved; /* 1 all, 2 horizontal, 3 vertical */
    int16_t LinePixelLengthIn300dpi;
    uint8_t BadPixelRemoval;
    uint8_t ContFormPaper;
    int8_t EdgeAutoModeFactor;
    uint8_t HoleSensitiveLevel;
    uint8_t DetectDogEar;
    uint8_t Reserved4[24];
} NIOUTIMAGE;

typedef struct NIDATA {
    uint8_t Reserved[4];
    char Model[24]; /* product id and vendor id, four hexadecimal digits each; names the section of the settings */
    NIINIMAGE InImage;
    NIOUTIMAGE OutImage;
} NIDATA;

#pragma pack(pop)

/* A caller's own allocator. */
typedef void *(*QMAllocateFunction)(size_t nSize);
typedef void (*QMFreeFunction)(void *pBlock);
typedef void *(*QMReallocateFunction)(void *pBlock, size_t nSize);
typedef size_t (*QMBlockSizeFunction)(void *pBlock);

/* Start and end. Calls are counted: the first InitializeLib starts the library, the last TerminateLib ends it. */
QM_API int32_t InitializeLib(const char *szReserved);
QM_API int32_t InitializeLibEx(const char *szReserved, uint32_t *punResult);
QM_API int32_t InitializeLibEx2(const char *szReserved, void *pReserved, int32_t nReserved1, int32_t nReserved2,
                                uint32_t *punResult);
QM_API int32_t TerminateLib(void);

/* Settings, best made before InitializeLib. All four allocator functions or none; 1 when they are taken. */
QM_API int32_t SetAllocFunctions(QMAllocateFunction pfnAllocate, QMFreeFunction pfnFree,
                                 QMReallocateFunction pfnReallocate, QMBlockSizeFunction pfnBlockSize);
QM_API void SetQuillmarchINIPath(const char *szFolder);
QM_API void SetAndroidAssetManager(void);
QM_API int32_t SetDebugMode(uint32_t unDebugLevel, const char *szFolder);
QM_API int32_t IdentifyProductSetting(const char *szID, const char *szDataFile, int32_t *pStatus);

/* Returns the length written; the text ends in a zero only when there is room for it. */
QM_API int32_t GetQuillmarchVersion(int32_t nSize, char *szVersion);

/* Gives back a buffer that the library handed out. Always 0; what is no live buffer is left alone. */
QM_API int32_t FreeMemory(void *pBlock);

/* Turns a gray or colour page into black and white by a threshold that follows paper and print; OutImage.BW tells how,
 * and bit 0 of OutImage.OutMode must be set. *pDes is a page supplied by the caller: OutImage.BW.BytesPerLine (0 stands
 * for Pixel / 8) times InImage.Line bytes. With OutImage.BW.Compression a new block with the Group 4 result takes its
 * place; the old one is freed if it came from the library. While SetAllocFunctions is in force, a page from elsewhere
 * must come from that allocator, and goes back to it. */
QM_API int32_t lThreshold(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *pReserved, int32_t *pStatus);

/* Sends a debug log to the server named in the settings file, or to szIP and unPort. */
QM_API void Fenra_UploadData_Interface(const void *pBody, int32_t BodyLen, const char *szLog, const char *szFile,
                                       const char *szIP, uint16_t unPort);

#endif

/* A duplex run as a scanner driver makes it: each side is cut from its stream of lines and set straight, blank pages
 * are dropped, and the others are turned upright and written as Group 4 TIFF files. docs/driver.md explains the calls.
 *
 *     cc duplex.c $(pkg-config --cflags --libs quillmarch) -o duplex
 *     export LD_LIBRARY_PATH=$(pkg-config --variable=libdir quillmarch)    (for a library in a folder of its own)
 *     ./duplex FOLDER DPI front1.pgm rear1.pgm front2.pgm rear2.pgm ...
 *
 * The files stand in for the scanner: binary PGM of 8 bits without comments, of one width, on a black backing. The
 * fronts put together are one stream of lines and the rears another, so a sheet may reach into its side's next file. */
#include <Quillmarch.h>

#include <stdio.h>
#include <stdlib.h>

/* A black backing is best called 20, whatever its level: then a page that fills its scan is hardly cut. A gray or white
 * one gets its true level, and a BackgroundType of 0. */
enum { BLACK_BACKING = 20, WHITE = 255 };

typedef struct Scan {
    uint8_t *pPixels; /* null for none */
    uint32_t unWidth, unLines;
    uint32_t unTaken; /* its first lines, which went to the page before */
} Scan;

static int ReadScan(const char *szPath, Scan *pScan)
{
    FILE *pFile = fopen(szPath, "rb");
    unsigned unWidth = 0, unLines = 0, unWhite = 0;
    int bRead = pFile && fscanf(pFile, "P5 %5u %5u %3u", &unWidth, &unLines, &unWhite) == 3 && unWhite == WHITE &&
                unWidth > 0 && unLines > 0 && fgetc(pFile) != EOF;
    *pScan = (Scan){bRead ? malloc((size_t)unWidth * unLines) : NULL, unWidth, unLines, 0};
    bRead = pScan->pPixels && fread(pScan->pPixels, unWidth, unLines, pFile) == unLines;
    if (pFile)
        fclose(pFile);
    if (!bRead)
        fprintf(stderr, "%s cannot be read as a binary PGM file\n", szPath);
    return bRead;
}

static int Succeeded(const char *szCall, int32_t lResult, const int32_t *pStatus)
{
    if (lResult != 0)
        fprintf(stderr, "%s gave %d, status %d\n", szCall, (int)lResult, (int)*pStatus);
    return lResult == 0;
}

static NIDATA DescribePage(int nPage, int nDpi, const Scan *pScan)
{
    NIDATA ni = {0};
    ni.InImage.ScanType = DUPLEX;
    ni.InImage.CurPages = (uint16_t)nPage; /* odd: a front */
    ni.InImage.ScanMode = GRAYIMAGE;
    ni.InImage.BitsPerPixel = 8;
    ni.InImage.Channels = 1;
    ni.InImage.Pixel = ni.InImage.BytesPerLine = pScan->unWidth;
    ni.InImage.Line = pScan->unLines - pScan->unTaken;
    ni.InImage.XRes = ni.InImage.YRes = (uint16_t)nDpi;
    ni.InImage.BackgroundColor = BLACK_BACKING;
    ni.InImage.BackgroundType = BACKING_USERDEFINED;
    ni.OutImage.OutMode = GRAYIMAGE;
    ni.OutImage.Gray.BackgroundColor = ni.OutImage.BW.BackgroundColor = WHITE; /* for what the library fills in */
    return ni;
}

/* The packed gray result of one step is the source of the next. */
static void DescribeResult(NIDATA *pNi)
{
    pNi->InImage.Pixel = pNi->InImage.BytesPerLine = pNi->OutImage.ImageWidth;
    pNi->InImage.Line = pNi->OutImage.ImageHeight;
}

/* Analysis and read-out. *ppPage gets a block of the library. */
static int Crop(const Scan *pScan, Scan *pNext, NIDATA *pNi, uint8_t **ppPage)
{
    const uint8_t *pSrc = pScan->pPixels + (size_t)pScan->unTaken * pScan->unWidth;
    const uint16_t unMillimetre = pNi->InImage.XRes / 25;
    DocInfo sheet = {0};
    int32_t lStatus = 0, lLines = 0;
    pNi->OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_NO_CARRIER_SHEET;
    pNi->OutImage.Rotate = ROTATE_DESKEW;
    pNi->OutImage.EdgeCleanup = EDGE_AUTOMODE;
    pNi->OutImage.Edge = (NIBANDS){unMillimetre, unMillimetre, unMillimetre, unMillimetre};
    /* A hairline of backing could still stay at an edge, and would be a black line in the file. */
    const int16_t nInwards = (int16_t)(-pNi->InImage.XRes / 25);
    pNi->OutImage.AdjCrop = (NIADJUSTMENT){nInwards, nInwards, nInwards, nInwards};
    if (!Succeeded("DeskewCropCont", DeskewCropCont(pSrc, ppPage, pNi, &sheet, &lStatus, &lLines), &lStatus))
        return 0;

    /* A driver waits here until the scanner has delivered lLines more lines of this side, or has stopped. */
    if (lLines > 0 && pNext->pPixels && pNext->unWidth == pScan->unWidth && (uint32_t)lLines < pNext->unLines)
        pNext->unTaken = (uint32_t)lLines;
    const uint8_t *pFollowing = pNext->unTaken > 0 ? pNext->pPixels : NULL;
    if (!Succeeded("GetDeskewCropContImage",
                   GetDeskewCropContImage(pSrc, ppPage, pNi, pFollowing, &lStatus, (int32_t)pNext->unTaken), &lStatus))
        return 0;
    printf("page %d: %u x %u, skewed by %.1f degrees, %u following lines, ", pNi->InImage.CurPages,
           (unsigned)pNi->OutImage.ImageWidth, (unsigned)pNi->OutImage.ImageHeight, sheet.SkewAngle,
           (unsigned)pNext->unTaken);
    DescribeResult(pNi);
    return 1;
}

static int CountsAsBlank(const uint8_t *pPage, NIDATA *pNi, uint32_t unRefBlankSize)
{
    int32_t lStatus = 0;
    pNi->InImage.BackgroundColor = 0; /* no light backing is left round the page that could pass for paper */
    pNi->OutImage.BlankThreshold = 50;
    pNi->OutImage.RefBlankSize = unRefBlankSize;
    return BlankPageDetection(pPage, NULL, pNi, NULL, &lStatus) == 0 && lStatus == SS_BLANKPAGE;
}

/* By its edges a photo can pass for blank, but rarely by its size in Group 4. A lone page number can pass in both ways.
 * Punched holes count as print, so they are filled first, in a copy: filled boxes near the edges can go as well. A page
 * that cannot be judged is kept. */
static int IsBlank(const uint8_t *pPage, NIDATA *pNi)
{
    uint8_t *pCopy = NULL;
    int32_t lStatus = 0;
    const int bBlank = PunchHoleRemoval(pPage, &pCopy, pNi, NULL, &lStatus) == 0 && CountsAsBlank(pCopy, pNi, 0) &&
                       CountsAsBlank(pCopy, pNi, pNi->InImage.Line / 8 + 256);
    FreeMemory(pCopy);
    return bBlank;
}

static int TurnUpright(uint8_t **ppPage, NIDATA *pNi)
{
    int32_t lStatus = 0;
    pNi->OutImage.AOMode = AOMODE_QUICK;
    if (!Succeeded("AutoOrientation", AutoOrientation(*ppPage, ppPage, pNi, NULL, &lStatus), &lStatus))
        return 0;
    printf("%s, ", lStatus == SS_ORIENTATION0 || lStatus == SS_NOTHINGFOUND ? "left as it lay" : "turned upright");
    DescribeResult(pNi);
    return 1;
}

static int WriteFile(const char *szFolder, int nPage, const uint8_t *pBytes, size_t nSize)
{
    char szPath[4096];
    const int bNamed = snprintf(szPath, sizeof szPath, "%s/page-%d.tif", szFolder, nPage) < (int)sizeof szPath;
    FILE *pFile = bNamed ? fopen(szPath, "wb") : NULL;
    int bWritten = pFile && fwrite(pBytes, 1, nSize, pFile) == nSize;
    if (pFile && fclose(pFile) != 0)
        bWritten = 0;
    fprintf(bWritten ? stdout : stderr, bWritten ? "%s\n" : "%s cannot be written\n", szPath);
    return bWritten;
}

/* The rows are made in the place of the gray page, whose block the library then exchanges for one with the file. */
static int SaveAsGroup4(uint8_t **ppPage, NIDATA *pNi, const char *szFolder)
{
    NIBWOUTPUT *pBW = &pNi->OutImage.BW;
    int32_t lStatus = 0;
    pNi->OutImage.OutMode = BWIMAGE;
    pBW->Mode = BWMODE_DYNAMIC;
    pBW->BytesPerLine = (uint16_t)((pNi->InImage.Pixel + 7) / 8);
    pBW->Compression = BWCOMPRESSION_G4TIFF;
    if (!Succeeded("lThreshold", lThreshold(*ppPage, ppPage, pNi, NULL, &lStatus), &lStatus) ||
        !Succeeded("lThreshold", lStatus == SS_CONVERSIONFAILED ? ERR_FAILURE : 0, &lStatus))
        return 0;
    const size_t nSize = (size_t)pBW->G4SizeHighByte << 16 | (size_t)pBW->G4SizeMedianByte << 8 | pBW->G4SizeLowByte;
    return WriteFile(szFolder, pNi->InImage.CurPages, *ppPage, nSize);
}

static int ProcessPage(int nPage, int nDpi, const Scan *pScan, Scan *pNext, const char *szFolder)
{
    NIDATA ni = DescribePage(nPage, nDpi, pScan);
    uint8_t *pPage = NULL;
    int bDone = Crop(pScan, pNext, &ni, &pPage);
    if (bDone && IsBlank(pPage, &ni))
        printf("blank\n");
    else if (bDone)
        bDone = TurnUpright(&pPage, &ni) && SaveAsGroup4(&pPage, &ni, szFolder);
    FreeMemory(pPage); /* also after a failure */
    return bDone;
}

static void EndRun(void)
{
    NIDATA ni = {0};
    int32_t lLines = 0;
    DeskewCropCont(NULL, NULL, &ni, NULL, NULL, &lLines);
}

int main(int argc, char **argv)
{
    const int nPages = argc - 3, nDpi = argc > 2 ? atoi(argv[2]) : 0;
    if (nPages < 2 || nPages % 2 != 0 || nDpi < 50 || nDpi > 4800) {
        fprintf(stderr, "usage: %s FOLDER DPI FRONT.pgm REAR.pgm [FRONT.pgm REAR.pgm ...]\n", argv[0]);
        return 2;
    }
    char **aszFiles = argv + 3;
    if (InitializeLib(NULL) != 0)
        return 1;

    Scan sides[2] = {{0}, {0}}; /* the front and the rear that come next */
    int bDone = ReadScan(aszFiles[0], &sides[0]) && ReadScan(aszFiles[1], &sides[1]);
    for (int n = 0; bDone && n < nPages; ++n) {
        Scan *pScan = &sides[n % 2], next = {0};
        bDone =
            (n + 2 >= nPages || ReadScan(aszFiles[n + 2], &next)) && ProcessPage(n + 1, nDpi, pScan, &next, argv[1]);
        free(pScan->pPixels);
        *pScan = next;
    }
    free(sides[0].pPixels);
    free(sides[1].pPixels);
    EndRun();
    TerminateLib();
    return bDone ? 0 : 1;
}

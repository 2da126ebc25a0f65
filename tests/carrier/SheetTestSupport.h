// What the tests of documents in carrier sheets share.
#pragma once

#include "api/crop/CropTestSupport.h"
#include "carrier/DrawnSheets.h"

constexpr int SHEET_DPI = 100;

class SheetFixture : public CropFixture
{
  protected:
    void LookFor(int nType, const std::string &lines = "")
    {
        UseSettings("CarrierSheetType=" + std::to_string(MaskOfSheet(nType)) + "\n" + lines);
    }
};

// As every caller asks who has never heard of carrier sheets. A rear is page 2 of a duplex scan. Unless its length is
// given, a large sheet is of the short kind, which is drawn in half the time.
inline DrawnPage InSheet(const DrawnPage &document, CarrierSheet sheet = {}, const SheetFeed &feed = {})
{
    if (sheet.dLength == 0 && sheet.nType != 6)
        sheet.dLength = 6.2;
    DrawnPage scan = ScanInSheet(document, sheet, feed).scan;
    scan.ni.InImage.BackgroundColor = std::uint8_t(feed.backing.Level());
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
    scan.ni.OutImage.Rotate = ROTATE_DESKEW;
    if (feed.bRear)
        scan.ni.InImage.ScanType = DUPLEX, scan.ni.InImage.CurPages = 2;
    return scan;
}

inline PerSide<DrawnPage> BothSidesInSheet(const DrawnPage &front, const DrawnPage &rear,
                                           const CarrierSheet &sheet = {}, SheetFeed feed = {})
{
    DrawnPage first = InSheet(front, sheet, feed);
    first.ni.InImage.ScanType = DUPLEX;
    feed.bRear = true;
    return {first, InSheet(rear, sheet, feed)};
}

// The marked sheet and nothing else. The pattern tells its top less exactly than an edge would.
inline void ExpectDocument(const DrawnPage &page, int nWidth, int nHeight)
{
    ASSERT_TRUE(page);
    const int nDpi = page.ni.InImage.XRes, nIn = nDpi * 6 / 100;
    ASSERT_NEAR(page.Width(), nWidth, nDpi / 10);
    ASSERT_NEAR(page.Height(), nHeight, nDpi / 10);
    EXPECT_LT(page.At(nDpi * 47 / 100, nDpi * 47 / 100).Level(), 20);
    for (const int x : {nIn, page.Width() - 1 - nIn})
        for (const int y : {nIn, page.Height() - 1 - nIn})
            EXPECT_GT(page.At(x, y).Level(), 220) << x << ", " << y;
}

inline Cropped Merge(const PerSide<DrawnPage> &scans, int nBits = 0)
{
    NIDATA ni = scans[CDC_FRONT].ni;
    ni.OutImage.Merge2Side = std::uint8_t(MERGE_SIDES | nBits);
    Result result;
    const Outcome outcome = Call(Merge2Side, scans[CDC_FRONT].data(), &result.pDes, &ni, scans[CDC_REAR].data());
    return {outcome, {}, CopyOfResult(result, ni)};
}

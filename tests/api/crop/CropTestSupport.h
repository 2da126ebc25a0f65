// What the tests of the crop exports share.
#pragma once

#include "api/crop/CropExports.h"
#include "api/crop/CropRequest.h"
#include "base/Settings.h"
#include "carrier/CarrierSheet.h"
#include "carrier/merge/TwoSides.h"
#include "crop/run/Run.h"
#include "support/Files.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

// A library that has cropped nothing yet, and a settings file of the test's own.
class CropFixture : public testing::Test
{
  protected:
    CropFixture() { UseSettings(""); }
    ~CropFixture() override
    {
        SetQuillmarchINIPath(nullptr);
        ResetIniCache();
        ForgetCropSettings();
        carrier::ForgetMergeSettings();
        ForgetMeasureSettings();
        m2sSetCarrierSheetType(true, 0);
    }
    void UseSettings(const std::string &lines)
    {
        WriteFile(m_folder.File("Quillmarch.ini"), "[Quillmarch]\n" + lines);
        ReadIniFile("", nullptr, nullptr, nullptr, nullptr, 0); // forgets the folder of an earlier test
        SetQuillmarchINIPath(m_folder.Path().c_str());
        ResetIniCache();
        ForgetCropSettings();
        carrier::ForgetMergeSettings();
        ForgetMeasureSettings();
        ResetCrop();
    }

  private:
    const TestFolder m_folder;
    const StartedLibrary m_library;
};

// For tests of bare sheets, which run once with AUTOCROP_NO_CARRIER_SHEET and once without. ToBeCropped follows them.
class CropBothWays : public CropFixture, public testing::WithParamInterface<bool>
{
  public:
    static inline bool s_bBare = true;

    static std::uint8_t Bit() { return s_bBare ? AUTOCROP_NO_CARRIER_SHEET : 0; }
    static const CDCStateBank &Bank() { return s_bBare ? cdcEngine().normalBank : cdcEngine().carrierSheetBank; }

  protected:
    CropBothWays() { s_bBare = GetParam(); }
    ~CropBothWays() override { s_bBare = true; }
};

#define RUN_BOTH_WAYS(suite)                                                                                           \
    INSTANTIATE_TEST_SUITE_P(, suite, testing::Bool(), [](const auto &info) { return info.param ? "Bare" : "Default"; })

inline DrawnPage ToBeCropped(DrawnPage scan)
{
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | CropBothWays::Bit();
    scan.ni.OutImage.Rotate = ROTATE_DESKEW;
    return scan;
}

// Print, and a black square in the top left corner whose middle is half an inch from both edges.
inline DrawnPage MarkedSheet(int nWidth, int nHeight, Format format = Format::GRAY, int nDpi = 200)
{
    DrawnPage sheet(nWidth, nHeight, format, 235, nDpi);
    sheet.Print(nDpi / 3, nDpi, nWidth - 2 * nDpi / 3, nHeight - 4 * nDpi / 3);
    sheet.Fill(4 * nDpi / 10, 4 * nDpi / 10, nDpi / 5, nDpi / 5, 0);
    return sheet;
}

struct Cropped {
    Outcome outcome;
    DocInfo found = {};
    DrawnPage page = {};
};

inline DrawnPage CopyOfResult(const Result &result, const NIDATA &ni)
{
    return result.pDes ? DrawnPage(CroppedPageOf(result.pDes, ni), ni.InImage.XRes) : DrawnPage();
}

inline Cropped Crop(const DrawnPage &scan)
{
    NIDATA ni = scan.ni;
    Result result;
    DocInfo found = {};
    const Outcome outcome = Call(DeskewCrop, scan.data(), &result.pDes, &ni, &found);
    return {outcome, found, CopyOfResult(result, ni)};
}

// The marked sheet, upright and alone.
inline void ExpectSheet(const DrawnPage &page, int nWidth, int nHeight)
{
    ASSERT_TRUE(page);
    const int nDpi = page.ni.InImage.XRes, nIn = nDpi * 6 / 100;
    ASSERT_NEAR(page.Width(), nWidth, nIn);
    ASSERT_NEAR(page.Height(), nHeight, nIn);
    EXPECT_LT(page.At(nDpi / 2, nDpi / 2).Level(), 20);
    for (const int x : {nIn, page.Width() - 1 - nIn})
        for (const int y : {nIn, page.Height() - 1 - nIn})
            EXPECT_GT(page.At(x, y).Level(), 220) << x << ", " << y;
}

// The dropout that looks at the page first: the paper's colour is measured on a small copy, the colours to drop are
// typical inks or those found in the print, and what is far from all of them is drawn as ink on white. DoDropColor.h
// describes how the distance is measured, and Selection.cpp how the colours are chosen. One family of colours is
// dropped per page, and writing in a colour of that family goes with the form.
#include "color/dropout/Conversion.h"
#include "color/dropout/Dropout.h"
#include "color/dropout/Pixels.h"
#include "color/dropout/Selection.h"
#include "image/levels/LevelWidths.h"
#include "image/scale/Resample.h"

namespace dropout
{
namespace
{
constexpr int USUAL_THRESHOLD = 10, MAX_THRESHOLD = 20;
constexpr std::uint8_t MIDDLE_GRAY = 128;
constexpr std::uint8_t GRAYMODE_UNCHANGED = 2; // ink on white is to stay as it is

// All that one call works on.
struct Job {
    const ConstPage &src;
    NIDATA &ni;
    Format format; // of the result
    Family wanted; // NONE: the page's own
    DropoutSpeed speed;
    int nLevel = 0; // 0 to 15, from the DropThreshold
    Rgb background = {};
    PageBuffer marks = {};
    Selection selection = {};
    std::int32_t lStatus = 0; // of the colour detection, which the caller gets to see

    void Dump(const ConstPage &page, const char *szName) const { SaveDebugImage(0, page, ResolutionOf(ni), szName); }
};

// ---- One channel as it is ----

Outcome AutoColorDropout_Color2Gray(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni)
{
    const NIGRAYOUTPUT &request = ni.OutImage.Gray;
    const char *szDump = request.AdvDrop & ADVDROP_RED_ONLY     ? "AutoColorDropout_Get_R_channelonly.tif"
                         : request.AdvDrop & ADVDROP_GREEN_ONLY ? "AutoColorDropout_Get_G_channelonly.tif"
                                                                : "AutoColorDropout_Get_B_channelonly.tif";
    ni.OutImage.OutMode = GRAYIMAGE;
    return MakeResult(src, pDes, ni, src.nWidth, Format::GRAY, [&](const Page &gray) {
        const std::int32_t lResult = Color2Gray(src, gray, request.ColorFilter);
        SaveDebugImage(0, gray, ResolutionOf(ni), szDump);
        return lResult;
    });
}

// ---- Looking at the page ----

// Derives the level and BW.Sensitivity from the DropThreshold. A colour result does not use the level, but the record
// is written all the same, from Gray.DropThreshold.
void ApplyThreshold(Job &job)
{
    NIOUTIMAGE &out = job.ni.OutImage;
    std::uint8_t &byThreshold = job.format == Format::BW ? out.BW.DropThreshold : out.Gray.DropThreshold;
    byThreshold = std::min<std::uint8_t>(byThreshold, MAX_THRESHOLD);
    const bool bAbove = byThreshold > USUAL_THRESHOLD;
    out.BW.Sensitivity = std::uint8_t(bAbove ? 41 - 2 * byThreshold : 30 - byThreshold);
    job.nLevel = bAbove ? 11 + (byThreshold - 11) * 45 / 100 : byThreshold;
}

Outcome MeasureBackground(Job &job)
{
    const int nTimes = std::min(job.src.nWidth, job.src.nHeight) / 300;
    const int nDivisor = nTimes > 20 ? 10 : std::max(nTimes, 1);
    const PageBuffer copy = MakePage(job.src.nWidth / nDivisor, job.src.nHeight / nDivisor, Format::RGB);
    QM_LOG_AT(LOG_PLAIN, "i50dpiH=%d i50dpiW=%d in: \n", copy.nHeight, copy.nWidth);
    if (!copy || QMScaling(job.src, copy, SCALE_LINEAR) != 0)
        return NO_MEMORY;
    SaveDebugImage(0, copy, {50, 50}, "AutoColorDropout_ScalingImg.tif");
    QM_LOG_AT(LOG_PLAIN, "OutRange_XStr=0 ,OutRange_XEnd=%d  , pNi->InImage.BackgroundColor=%d in: \n", copy.nWidth - 1,
              job.ni.InImage.BackgroundColor);
    std::int32_t nRed, nGreen, nBlue;
    GetChannelLevelWidths(copy, &nRed, &nGreen, &nBlue, 0, copy.nWidth - 1);
    job.background = {std::uint8_t(nRed), std::uint8_t(nGreen), std::uint8_t(nBlue)};
    QM_LOG_AT(LOG_PLAIN, "BackGround_R=%d ,BackGround_G=%d  ,BackGround_B=%d in: \n", nRed, nGreen, nBlue);
    return SUCCESS;
}

Outcome FindColors(Job &job)
{
    job.marks = MakePage(job.src.nWidth, job.src.nHeight, Format::GRAY, ZERO_FILLED);
    if (!job.marks)
        return NO_MEMORY;
    const bool bFast = job.speed == DropoutSpeed::FAST;
    const ColorSearch search{.nMaxColorCount = job.wanted == Family::NONE ? 6 : 5,
                             .nDetectResolution = 100,
                             .filter = ColorFilter::NOT_DARK,
                             .lColorDetectRange = 20,
                             .bDetectForegroundOnly = true,
                             .lPerformanceMode =
                                 bFast ? PrintFinder::DOCUMENT_THRESHOLD : PrintFinder::DYNAMIC_THRESHOLD,
                             .byThreshold = MIDDLE_GRAY,
                             .byForegroundSensitivity = std::uint8_t(job.nLevel),
                             .maskROI = job.marks};
    BGPColors found;
    const Outcome detected = bgpColorDetection(job.src, ResolutionOf(job.ni), search, found);
    job.lStatus = detected.lStatus;
    job.selection = SelectDropColors(found, job.background, job.wanted);
    return detected;
}

// ---- Drawing the result, or the gray plane from which a black-and-white one is made ----

bool HasTwoPasses(const Job &job)
{
    return job.speed == DropoutSpeed::QUALITY && job.selection.list.nCount > 0;
}

DropPass PassOf(const Job &job)
{
    const NIOUTIMAGE &out = job.ni.OutImage;
    DropPass pass{.background = job.background, .marks = job.marks, .nLightGray = job.selection.nLightGray};
    if (job.format == Format::RGB) {
        pass.ink = Ink::COLOR;
        pass.nColorBias = out.Color.DropThreshold - USUAL_THRESHOLD;
    } else if (job.format == Format::GRAY || HasTwoPasses(job)) { // the Gray settings count for black and white too
        pass.ink = out.Gray.AdvDrop & ADVDROP_DISTANCE ? Ink::DISTANCE : Ink::RAMP;
        pass.nDarken = out.Gray.DropThreshold == USUAL_THRESHOLD ? 0 : 2 * job.nLevel + 1;
    } else {
        pass.ink = job.wanted == Family::NONE ? Ink::SOLID : Ink::RAMP;
    }
    return pass;
}

// The second pass, with the typical inks, takes the shades that the detection has missed.
Outcome DropColors(const Job &job, const Page &page)
{
    const auto &[family, found, nLightGray] = job.selection;
    const DropPass pass = PassOf(job);
    if (const Outcome first = DoDropColor(job.src, page, found.nCount > 0 ? found : ReferenceColors(family), pass);
        first.Failed())
        return first;
    job.ni.OutImage.Gray.Mode = GRAYMODE_UNCHANGED;
    if (pass.ink == Ink::COLOR)
        job.Dump(page, "MCD_ucppDesImgColor.tif");
    if (!HasTwoPasses(job))
        return SUCCESS;
    job.Dump(page, "AutoColorDropout_ucpDropImage0.tif");
    const PageBuffer other = MakePage(page.nWidth, page.nHeight);
    if (!other)
        return NO_MEMORY;
    if (const Outcome second =
            DoDropColor(job.src, other, family == Family::OTHER ? found : ReferenceColors(family), pass);
        second.Failed())
        return second;
    job.Dump(other, "AutoColorDropout_ucpDropImage1.tif");
    MaxMergeGray(page, other);
    return SUCCESS;
}

// For a page without a colour: its luminance, with white paper.
Outcome StretchGray(const Job &job, const Page &gray)
{
    const int nWhitePoint = std::ranges::max(ChannelsOf(job.background)) - 20;
    QM_LOG_AT(LOG_PLAIN, "THPoint=background_peak-20=%d in: \n", nWhitePoint);
    job.ni.OutImage.Gray.ColorFilter = COLORFILTER_NONE;
    const std::int32_t lResult = Color2Gray(job.src, gray, COLORFILTER_NONE);
    ApplyTable(gray, TableOf([=](int nLevel) {
                   return nLevel >= nWhitePoint ? WHITE
                                                : WHITE - ((nWhitePoint - nLevel) * ScaleOfRange(nWhitePoint) >> 10);
               }));
    return OutcomeOfResult(lResult);
}

Outcome Draw(const Job &job, const Page &page)
{
    return job.selection.family == Family::NONE ? StretchGray(job, page) : DropColors(job, page);
}

Outcome DrawBW(const Job &job, const Page &bw)
{
    const PageBuffer plane = MakePage(job.src.nWidth, job.src.nHeight);
    if (!plane)
        return NO_MEMORY;
    if (const Outcome drawn = Draw(job, plane); drawn.Failed())
        return drawn;
    job.Dump(plane, HasTwoPasses(job) ? "AutoColorDropout_beforeDynamic.tif" : "ACD_test.tif");
    NIDATA request = job.ni; // a copy: the caller must not see the backing level of the drawn plane
    std::int32_t lResult = ThresholdPlane(plane, bw, request);
    if (lResult != 0 && !HasTwoPasses(job))
        lResult = Gray2BW(plane, bw, MIDDLE_GRAY, WHITE);
    if (lResult == 0)
        job.Dump(bw, "AutoColorDropout_afterDynamic.tif");
    return OutcomeOfResult(lResult);
}

Outcome Run(Job &job, std::uint8_t **pDes)
{
    const bool bBW = job.format == Format::BW;
    const int nWidth = bBW ? job.src.nWidth / 8 * 8 : job.src.nWidth;
    if (bBW)
        job.ni.OutImage.BW.BytesPerLine = std::uint16_t(nWidth / 8);
    ApplyThreshold(job);
    WriteResultSize(job.ni, job.src.nWidth, job.src.nHeight);
    if (nWidth == 0 || job.src.nHeight == 0)
        return {ERR_ILLEGALINPUTBUFFER, 0};
    QM_LOG_AT(LOG_PLAIN, "iH=%d iW=%d in: \n", job.src.nHeight, job.src.nWidth);
    QM_LOG_AT(LOG_PLAIN, "usR=%d in: \n", job.ni.InImage.XRes);

    Destination destination(pDes, job.src);
    Outcome outcome = destination.Make(nWidth, job.src.nHeight, job.format);
    if (!outcome.Failed())
        outcome = MeasureBackground(job);
    job.selection.family = job.wanted;
    if (!outcome.Failed() && (job.speed == DropoutSpeed::QUALITY || job.wanted == Family::NONE))
        outcome = FindColors(job);
    if (!outcome.Failed())
        outcome = bBW ? DrawBW(job, destination.page) : Draw(job, destination.page);
    if (outcome.Failed())
        return outcome;
    destination.HandOver();
    WriteResultSize(job.ni, nWidth, job.src.nHeight);
    return {0, job.lStatus};
}

Outcome CheckAndRun(const ConstPage &src, std::uint8_t **pDes, DropoutSpeed speed, NIDATA &ni)
{
    ni.OutImage.BW.Threshold = MIDDLE_GRAY;
    const auto [format, byAdvDrop, byFilter, byThreshold] = DropoutRequestOf(ni);
    QM_LOG_AT(LOG_PLAIN, "pNi->OutImage.AutoCrop=%d ,mode=%d  in: \n", ni.OutImage.AutoCrop, byFilter);
    const bool bAuto = byFilter == COLORFILTER_AUTO;
    if (!bAuto && (byFilter < COLORFILTER_RED || byFilter > COLORFILTER_BLUE))
        return {ERR_NOTSUPPORT, 0};
    if (format == Format::GRAY && (byAdvDrop & (ADVDROP_RED_ONLY | ADVDROP_GREEN_ONLY | ADVDROP_BLUE_ONLY)))
        return AutoColorDropout_Color2Gray(src, pDes, ni);
    Job job{src, ni, format, bAuto ? Family::NONE : Family(byFilter), speed};
    return Run(job, pDes);
}
} // namespace
} // namespace dropout

Outcome AutoColorDropout(const ConstPage &src, std::uint8_t **pDes, DropoutSpeed speed, NIDATA &ni)
{
    QM_LOG(LOG_PLAIN, "in: \n");
    const Outcome outcome = dropout::CheckAndRun(src, pDes, speed, ni);
    QM_LOG(LOG_PLAIN, "out: \n");
    return outcome;
}

// Drops or keeps one colour, pixel by pixel. With COLORFILTER_CUSTOM the colour is a window of hues round the one in
// the record: a drop removes the pixels in the window, and a keep removes all others; dark print stays with both. With
// the filter of a channel, both remove the pixels in which that channel is ahead of the other two, so a keep then acts
// as a drop. Neighbours are not looked at, so writing in the form's own colour goes with the form.
#include "color/dropout/Conversion.h"
#include "color/dropout/Dropout.h"
#include "color/dropout/Pixels.h"
#include "color/dropout/RequestLog.h"
#include "image/Hsv.h"

namespace dropout
{
namespace
{
constexpr int PALE = 20; // percent of saturation up to which the hue of a pixel is only noise

constexpr bool IsDarkPrint(const Hsv &pixel)
{
    return (pixel.nValue < 20) | ((pixel.nValue < 40) & (pixel.nSaturation < 40));
}

class HueWindow
{
  public:
    template <class Request>
    explicit HueWindow(const Request &request)
        : m_color(PercentHsv(request.RDropValue, request.GDropValue, request.BDropValue)),
          m_nTolerance(request.DropTolerance)
    {
    }

    bool Holds(const Hsv &pixel) const
    {
        const int nApart = std::abs(pixel.nHue - m_color.nHue);
        return std::min(nApart, 360 - nApart) <= m_nTolerance; // the shorter way round the circle
    }
    bool HoldsColored(const Hsv &pixel) const { return Holds(pixel) & (pixel.nSaturation > PALE); }
    // Black ink can have the hue of the form. To tell it from a dark form, it must be clearly darker than the colour.
    bool IsWriting(const Hsv &pixel) const { return IsDarkPrint(pixel) & (3 * pixel.nValue < 2 * m_color.nValue); }
    bool IsColorless() const { return m_color.nSaturation < 5; }

    // Pure red, green or blue without a tolerance asks for that channel as it is: its filter, else 0.
    std::uint8_t PlainChannel() const
    {
        const bool bPure = m_color.nSaturation == 100 && m_color.nValue == 100 && m_nTolerance == 0;
        return bPure && m_color.nHue % 120 == 0 && m_color.nHue < 360 ? COLORFILTER_RED + m_color.nHue / 120 : 0;
    }

  private:
    Hsv m_color;
    int m_nTolerance;
};

constexpr int PercentOfLevel(int nLevel)
{
    return 100 * nLevel / WHITE;
}

// ---- To gray ----

// Pixels for which isRemoved(red, green, blue) holds get nFill, the others their luminance on white paper.
template <class Test>
void RemoveOnGray(const ConstPage &src, const Page &gray, const NIGRAYOUTPUT &request, int nFill, Test isRemoved)
{
    MapPixels(src, gray, [=, level = BackgroundLevel(request.BackgroundLevel)](int nRed, int nGreen, int nBlue) {
        const int nKept = level(Luminance(nRed, nGreen, nBlue));
        return isRemoved(nRed, nGreen, nBlue) ? nFill : nKept;
    });
}

void DropChannelOnGray(const ConstPage &src, const Page &gray, const NIGRAYOUTPUT &request)
{
    const int nFilter = request.ColorFilter;
    const int nLead = nFilter == COLORFILTER_NONE ? WHITE : request.DropThreshold; // none is ahead by more than all
    RemoveOnGray(src, gray, request, WHITE,
                 [=](int nRed, int nGreen, int nBlue) { return LeadOf(nFilter, nRed, nGreen, nBlue).nLeast > nLead; });
}

// Grays have the hue of red: without a floor for the saturation black writing would go with a red form.
void DropOutGray(const ConstPage &src, const Page &gray, const NIGRAYOUTPUT &request, HueWindow window)
{
    const int nLeastSaturation = window.IsColorless() ? 0 : PALE + 1, nLeastValue = window.IsColorless() ? 60 : 0;
    RemoveOnGray(src, gray, request, request.BackgroundColor, [=](int nRed, int nGreen, int nBlue) {
        const Hsv pixel = PercentHsv(nRed, nGreen, nBlue);
        return window.Holds(pixel) & (pixel.nSaturation >= nLeastSaturation) & (pixel.nValue >= nLeastValue) &
               !window.IsWriting(pixel);
    });
}

void KeepOnGray(const ConstPage &src, const Page &gray, const NIGRAYOUTPUT &request, HueWindow window)
{
    RemoveOnGray(src, gray, request, request.BackgroundColor, [=](int nRed, int nGreen, int nBlue) {
        const Hsv pixel = PercentHsv(nRed, nGreen, nBlue);
        return !(window.Holds(pixel) | IsDarkPrint(pixel));
    });
}

// ---- To black and white: a plane of decisions ----

void DropChannelOnBW(const ConstPage &src, const Page &plane, const NIBWOUTPUT &request)
{
    const int nFilter = request.ColorFilter, nLead = request.DropThreshold, nThreshold = request.Threshold;
    if (nFilter == COLORFILTER_NONE)
        return MapPixels(src, plane, [=](int nRed, int nGreen, int nBlue) {
            return WhiteIf(Luminance(nRed, nGreen, nBlue) >= nThreshold);
        });
    MapPixels(src, plane, [=](int nRed, int nGreen, int nBlue) {
        const ChannelLead channel = LeadOf(nFilter, nRed, nGreen, nBlue);
        return WhiteIf((channel.nLeast > nLead) | (channel.nLevel >= nThreshold));
    });
}

void DropOutBW(const ConstPage &src, const Page &plane, const NIBWOUTPUT &request, HueWindow window)
{
    MapPixels(src, plane, [=, nThreshold = PercentOfLevel(request.Threshold)](int nRed, int nGreen, int nBlue) {
        const Hsv pixel = PercentHsv(nRed, nGreen, nBlue);
        return WhiteIf((window.HoldsColored(pixel) & !window.IsWriting(pixel)) | (pixel.nValue > nThreshold));
    });
}

void KeepOnBW(const ConstPage &src, const Page &plane, const NIBWOUTPUT &, HueWindow window)
{
    MapPixels(src, plane, [=](int nRed, int nGreen, int nBlue) {
        const Hsv pixel = PercentHsv(nRed, nGreen, nBlue);
        return WhiteIf(!(window.HoldsColored(pixel) | IsDarkPrint(pixel)));
    });
}

// ---- The log ----

void LogGrayRequest(const char *szWorker, const NIOUTIMAGE &out)
{
    const NIGRAYOUTPUT &request = out.Gray;
    QM_LOG_AS(LOG_PLAIN, szWorker, "In: : OutMode=%d, ColorFilter=%d, BackgoundLevel=%d\n", out.OutMode,
              request.ColorFilter, request.BackgroundLevel);
    if (request.ColorFilter == COLORFILTER_CUSTOM)
        QM_LOG_AS(LOG_PLAIN, szWorker, "In: RDropValue=%d, GDropValue=%d, BDropValue=%d, DropTolerance=%d\n",
                  request.RDropValue, request.GDropValue, request.BDropValue, request.DropTolerance);
    else if (request.ColorFilter != COLORFILTER_NONE)
        QM_LOG_AS(LOG_PLAIN, szWorker, "In: DropThreshold=%d, \n", request.DropThreshold);
}

void LogBWRequest(const char *szWorker, const NIOUTIMAGE &out)
{
    const NIBWOUTPUT &request = out.BW;
    QM_LOG_AS(LOG_PLAIN, szWorker, "In: OutMode=%d, ColorFilter=%d, BackgroundLevel=%d\n", out.OutMode,
              request.ColorFilter, out.Gray.BackgroundLevel);
    if (request.ColorFilter == COLORFILTER_CUSTOM)
        QM_LOG_AS(LOG_PLAIN, szWorker,
                  ": RDropValue=%d, GDropValue=%d, BDropValue=%d, DropTolerance=%d, BWThreshold=%d\n",
                  request.RDropValue, request.GDropValue, request.BDropValue, request.DropTolerance, request.Threshold);
    else if (request.ColorFilter == COLORFILTER_NONE)
        QM_LOG_AS(LOG_PLAIN, szWorker, ": BWThreshold=%d\n", request.Threshold);
}

void LogPacking(const char *szWorker, const ConstPage &src, const ConstPage &bw, const NIDATA &ni, int nThreshold)
{
    const NIOUTIMAGE &out = ni.OutImage;
    QM_LOG_AS(LOG_PLAIN, szWorker, ": inbytesperline=%d, pNi->InImage.BytesPerLine=%d\n", src.nBytesPerLine,
              ni.InImage.BytesPerLine);
    QM_LOG_AS(LOG_PLAIN, szWorker, ": outbytesperline=%d, pNi->OutImage.BW.BytesPerLine=%d\n", bw.nBytesPerLine,
              out.BW.BytesPerLine);
    QM_LOG_AS(LOG_PLAIN, szWorker, ": O_Width=%d, N_Width=%d\n", src.nWidth, bw.nWidth);
    QM_LOG_AS(LOG_PLAIN, szWorker, ": pNi->OutImage.OutMode=%d\n", out.OutMode);
    QM_LOG_AS(LOG_PLAIN, szWorker, ": Length=%d\n", bw.nHeight);
    QM_LOG_AS(LOG_PLAIN, szWorker,
              ": Length=%d\n, N_Width=%d\n, outbytesperline=%d\n, threshold=%d\n, , (BYTE)threshold=%d\n, "
              "pNi->OutImage.BW.BackgroundColor=%d\n",
              bw.nHeight, bw.nWidth, bw.nBytesPerLine, nThreshold, nThreshold, out.BW.BackgroundColor);
}

std::int32_t LogResult(const char *szWorker, std::int32_t lResult)
{
    QM_LOG_AS(LOG_PLAIN, szWorker, "Out, return=%d\n", lResult);
    return lResult;
}

// ---- Which rule a request takes ----

template <class Request> struct Worker {
    const char *szName; // in the log
    void (*pfnChannel)(const ConstPage &, const Page &, const Request &);
    void (*pfnWindow)(const ConstPage &, const Page &, const Request &, HueWindow);

    std::int32_t Run(const ConstPage &src, const Page &dst, const Request &request) const
    {
        if (request.ColorFilter != COLORFILTER_CUSTOM) {
            pfnChannel(src, dst, request);
            return 0;
        }
        const HueWindow window(request);
        if (const std::uint8_t byChannel = window.PlainChannel())
            return Color2Gray(src.Region(0, 0, dst.nWidth, dst.nHeight), dst, byChannel);
        pfnWindow(src, dst, request, window);
        return 0;
    }
};

class SingleColor final : public Conversion
{
  public:
    enum Purpose { DROP, KEEP };
    explicit SingleColor(Purpose purpose) : m_bDrop(purpose == DROP) {}

    std::int32_t ToGray(const ConstPage &src, const Page &gray, const NIDATA &ni) const override
    {
        const NIGRAYOUTPUT &request = ni.OutImage.Gray;
        if (m_bDrop ? !(request.AdvDrop & ADVDROP_ON) : request.AdvDrop == 0)
            return Color2Gray(src, gray, request.ColorFilter);
        const Worker<NIGRAYOUTPUT> &worker = m_bDrop ? DROP_GRAY : KEEP_GRAY;
        LogGrayRequest(worker.szName, ni.OutImage);
        Dump(src, ni, "DropOutGray_in.tif");
        return LogResult(worker.szName, worker.Run(src, gray, request));
    }

    std::int32_t ToBW(const ConstPage &src, const Page &bw, const NIDATA &ni) const override
    {
        const NIBWOUTPUT &request = ni.OutImage.BW;
        const Worker<NIBWOUTPUT> &worker = m_bDrop ? DROP_BW : KEEP_BW;
        LogBWRequest(worker.szName, ni.OutImage);
        Dump(src, ni, "DropOutBW_in.tif");
        const int nPacking =
            request.ColorFilter == COLORFILTER_CUSTOM ? PercentOfLevel(request.Threshold) : request.Threshold;
        if (m_bDrop)
            LogPacking(worker.szName, src, bw, ni, nPacking);
        const std::int32_t lResult = PackDecisions(src, bw, ni, std::uint8_t(nPacking),
                                                   [&](const Page &plane) { return worker.Run(src, plane, request); });
        if (lResult == 0)
            Dump(bw, ni, "dropbw_out_2.tif");
        return LogResult(worker.szName, lResult);
    }

    bool ImprovesTones() const override { return m_bDrop; }
    bool RemovesPaper(const NIGRAYOUTPUT &request) const override
    {
        return !m_bDrop && request.ColorFilter == COLORFILTER_CUSTOM && !HueWindow(request).PlainChannel();
    }

  private:
    static constexpr Worker<NIGRAYOUTPUT> DROP_GRAY = {"DropOutGray", DropChannelOnGray, DropOutGray};
    static constexpr Worker<NIGRAYOUTPUT> KEEP_GRAY = {"KeepOnGray", DropChannelOnGray, KeepOnGray};
    static constexpr Worker<NIBWOUTPUT> DROP_BW = {"DropOutBW", DropChannelOnBW, DropOutBW};
    static constexpr Worker<NIBWOUTPUT> KEEP_BW = {"KeepOnBW", DropChannelOnBW, KeepOnBW};

    void Dump(const ConstPage &page, const NIDATA &ni, const char *szFile) const
    {
        if (m_bDrop)
            SaveDebugImage(0, page, ResolutionOf(ni), szFile);
    }

    bool m_bDrop;
};
} // namespace
} // namespace dropout

Outcome DoAdvColorDrop(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni)
{
    using namespace dropout;
    LogSource(LOG_HERE, ni);
    QM_LOG(LOG_BARE_TEXT, ", pNi->OutImage.BW.Mode=%d\n", ni.OutImage.BW.Mode); // goes on with that line
    return LogOutcome(LOG_HERE, ConvertToGrayOrBW(src, pDes, ni, SingleColor(SingleColor::DROP)));
}

Outcome DoAdvColorKeep(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni)
{
    using namespace dropout;
    LogSource(LOG_HERE, ni);
    return LogOutcome(LOG_HERE, ConvertToGrayOrBW(src, pDes, ni, SingleColor(SingleColor::KEEP)));
}

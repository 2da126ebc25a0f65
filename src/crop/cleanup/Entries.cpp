// The steps of the clean-up as the exports call them. Each checks its pages, copies the source into the output, runs
// the step and turns its message into result and status.
#include "crop/cleanup/Cleanup.h"

namespace crop
{
namespace
{
Outcome Refuse(const LogPlace &entry, Outcome outcome)
{
    cdcWrongParameters(entry);
    return outcome;
}

// One step, between the lines that tell its name and its outcome.
template <class Step> Outcome LoggedStep(const LogPlace &entry, Step step)
{
    QM_LOG_FROM(LOG_STEP, entry, "In\n");
    const Outcome outcome = step();
    QM_LOG_FROM(LOG_STEP, entry, "Out: *plStatus=%d\n", outcome.lStatus);
    QM_LOG_FROM(LOG_STEP, entry, "MSGOut: %d\n", outcome.lResult);
    return outcome;
}

// For a step that paints in place, and answers with a message.
template <class Paint> Outcome PaintOutput(const LogPlace &entry, const ConstPage &src, const Page &dst, Paint paint)
{
    return LoggedStep(entry, [&] {
        if (!src || !dst)
            return Refuse(entry, NO_RECORD);
        if (src.Bits() < 8 || (src.IsColor() ? !dst.IsColor() : dst.format != Format::GRAY))
            return Refuse(entry, UNSUPPORTED_SCAN_MODE);
        if (src.IsEmpty() || dst.nWidth != src.nWidth || dst.nHeight != src.nHeight)
            return Refuse(entry, BAD_DATA);
        if (!LieAlike(src, dst))
            if (const int nMessage = QMFillEdge(src, dst, {}, {}, {}); nMessage < MSG_SUCCESS) // without bands: a copy
                return OutcomeOfCrop(nMessage);
        return OutcomeOfCrop(paint());
    });
}
} // namespace

Outcome cdcFillEdge(const ConstPage &src, const Page &dst, CDCPoint origin, Resolution resolution,
                    const EdgeBands<double> &inches, const Rgb &color)
{
    const LogPlace entry = LOG_HERE;
    return LoggedStep(entry, [&] {
        if (!src || !dst)
            return Refuse(entry, NO_RECORD);
        if (src.format == Format::NONE || dst.format == Format::NONE || (!src.IsColor() && dst.format != src.format))
            return Refuse(entry, UNSUPPORTED_SCAN_MODE);
        const auto pixels = [](double dInches, int nDpi) { return std::max(rd(nDpi * dInches), 0); };
        const EdgeBands<int> bands = {pixels(inches.top, resolution.nY), pixels(inches.left, resolution.nX),
                                      pixels(inches.right, resolution.nX), pixels(inches.bottom, resolution.nY)};
        return OutcomeOfCrop(QMFillEdge(src, dst, origin, bands, color));
    });
}

Outcome cdcEdgeClean(const ConstPage &src, const Page &dst, Resolution resolution, const BorderErosion &erosion)
{
    return PaintOutput(LOG_HERE, src, dst, [&] {
        return std::min(resolution.nX, resolution.nY) < 1 ? MSG_BADPARAMETER : QMEdgeClean(dst, resolution, erosion);
    });
}

Outcome cdcFillCorner(const ConstPage &src, const Page &dst, Resolution resolution, CornerShape shape, const Rgb &color)
{
    return PaintOutput(LOG_HERE, src, dst, [&] { return QMFillCorner(dst, resolution, shape, color); });
}

Outcome cdcLaminatorFixedSize(ConstPage &page, Resolution resolution, std::optional<CardSize> setSize)
{
    return LoggedStep(LOG_HERE, [&] { return NarrowToCard(page, resolution, setSize); });
}
} // namespace crop

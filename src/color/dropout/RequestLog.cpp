/*
 * Writes the log entries around a dropout: the source image, the settings asked for and the
 * result. Each function hands the caller's LogPlace on with its text, so that the entry is logged
 * for the dropout and not for the helper. The record is only read here.
 */
#include "color/dropout/RequestLog.h"

#include "color/dropout/Dropout.h"

namespace dropout
{
void LogSource(const LogPlace &entry, const NIDATA &ni)
{
    // The size fields are cast because %d takes an int.
    const NIINIMAGE &in = ni.InImage;
    QM_LOG_FROM(LOG_PLAIN, entry, "In: ScanMode=%d, BitsPerPixel=%d, BytesPerLine=%d, ImageWidth=%d, ImageHeight=%d\n",
                in.ScanMode, in.BitsPerPixel, int(in.BytesPerLine), int(in.Pixel), int(in.Line));
}

// Handing the outcome back lets a caller log and return it in a single statement.
Outcome LogOutcome(const LogPlace &entry, Outcome outcome)
{
    QM_LOG_FROM(LOG_PLAIN, entry, "Out, return=%d, pStatus=%d\n", outcome.lResult, outcome.lStatus);
    return outcome;
}
} // namespace dropout

// All three groups are written whatever OutMode is, unlike DropoutRequestOf, which picks the one
// that counts. szWhen brings its own brackets: "(After)" makes the entry begin with
// "In(After)(pNi".
void LogDropoutSettings(const LogPlace &entry, const char *szWhen, const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    QM_LOG_FROM(LOG_PLAIN, entry,
                "In%s(pNi OutImage data(BW)):\n pNi->OutImage.OutMode=%d\n, pNi->OutImage.Option=%d\n, "
                "pNi->OutImage.BW.BytesPerLine=%d\n, pNi->OutImage.BW.AdvDrop=%d\n, "
                "pNi->OutImage.BW.BackgroundColor=%d\n, pNi->OutImage.BW.ColorFilter=%d\n, "
                "pNi->OutImage.BW.DropThreshold=%d\n ",
                szWhen, out.OutMode, out.Option, out.BW.BytesPerLine, out.BW.AdvDrop, out.BW.BackgroundColor,
                out.BW.ColorFilter, out.BW.DropThreshold);
    // BackgroundLevel is logged for gray alone, as BytesPerLine is for black and white. The
    // arguments must keep the order of the names in the text, or values appear under the wrong
    // setting.
    QM_LOG_FROM(LOG_PLAIN, entry,
                "In%s(pNi OutImage data(Gray)):\n pNi->OutImage.OutMode=%d\n, pNi->OutImage.Option=%d\n, "
                "pNi->OutImage.Gray.AdvDrop=%d\n, pNi->OutImage.Gray.BackgroundColor=%d\n, "
                "pNi->OutImage.Gray.ColorFilter=%d\n, pNi->OutImage.Gray.DropThreshold=%d\n, "
                "pNi->OutImage.Gray.BackgroundLevel=%d\n ",
                szWhen, out.OutMode, out.Option, out.Gray.AdvDrop, out.Gray.BackgroundColor, out.Gray.ColorFilter,
                out.Gray.DropThreshold, out.Gray.BackgroundLevel);
    // This one says "(Before)" whatever szWhen is.
    QM_LOG_FROM(LOG_PLAIN, entry,
                "In(Before)(pNi OutImage data(Color)):\n pNi->OutImage.OutMode=%d\n, pNi->OutImage.Option=%d\n, "
                "pNi->OutImage.Color.AdvDrop=%d\n, pNi->OutImage.Color.BackgroundColorR=%d\n, "
                "pNi->OutImage.Color.BackgroundColorG=%d\n, pNi->OutImage.Color.BackgroundColorB=%d\n, "
                "pNi->OutImage.Color.ColorFilter=%d\n, pNi->OutImage.Color.DropThreshold=%d\n",
                out.OutMode, out.Option, out.Color.AdvDrop, out.Color.BackgroundColorR, out.Color.BackgroundColorG,
                out.Color.BackgroundColorB, out.Color.ColorFilter, out.Color.DropThreshold);
}

/*
 * Sends three blocks of memory to the log server under names that share one time stamp.
 * UploadAngleLog formats the time once, and Upload adds the kind and the ending to it, so the
 * files of one scan can be matched. The blocks go out as raw bytes, even those whose name ends in
 * ".txt".
 */
#include "api/crop/AngleLog.h"

#include "base/FenraManager.h"

#include <algorithm>
#include <cstdio>

namespace
{
constexpr char LOG_TYPE[] = "QuillmarchDeskewCropOnlyDetectAngle";

// The form of asctime with "_" for blanks and colons: "Sat_Dec__5_09_30_00_2026".
struct TimeText {
    char szText[64];

    explicit TimeText(const platform::CalendarTime &time)
    {
        constexpr char DAYS[] = "SunMonTueWedThuFriSat", MONTHS[] = "JanFebMarAprMayJunJulAugSepOctNovDec";
        // Names are cut from the strings three letters at a time: month 12 starts at offset 33,
        // "Dec". A day below 10 is padded with a blank, which the replacement below turns into
        // "_".
        const int nLength = std::snprintf(szText, sizeof szText, "%.3s_%.3s_%2d_%02d_%02d_%02d_%d",
                                          DAYS + 3 * time.nWeekday, MONTHS + 3 * (time.nMonth - 1), time.nDay,
                                          time.nHour, time.nMinute, time.nSecond, time.nYear);
        std::replace(szText, szText + nLength, ' ', '_');
        QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: len=%d \n", __LINE__, nLength);
    }
};

void Upload(const TimeText &time, const char *szKind, const char *szEnding, const void *pBody, std::uint64_t unSize)
{
    char szFile[96];
    std::snprintf(szFile, sizeof szFile, "%s_QMDCODA%s%s", time.szText, szKind, szEnding);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: %s_filename=%s \n", __LINE__, szKind, szFile);
    // A size that does not fit the signed length goes out as -1.
    Fenra_UploadData(pBody, unSize <= INT32_MAX ? std::int32_t(unSize) : -1, LOG_TYPE, szFile, nullptr, 0);
}
} // namespace

void UploadAngleLog(const platform::CalendarTime &time, std::span<const DocPlace> places, const NIDATA &ni,
                    const ConstPage &scan)
{
    const TimeText text(time);
    Upload(text, "LOG", ".txt", places.data(), places.size_bytes());
    Upload(text, "NI", ".txt", &ni, sizeof ni);
    const PackedPage pixels = scan ? Packed(scan) : PackedPage{};
    Upload(text, "IMG", "", pixels.pPixels, pixels.Extent());
}

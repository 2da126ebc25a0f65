// The photo steps write to the log in a form and with levels of their own.
#pragma once

#include "base/Log.h"

namespace toning
{
constexpr std::uint32_t LOG_PHOTO_CALL = 2, LOG_PHOTO_STEP = 3, LOG_PHOTO_INNER_STEP = 4, LOG_PHOTO_ARGUMENTS = 6;
constexpr std::uint32_t LOG_PHOTO_CASE = 8, LOG_PHOTO_VALUES = 9, LOG_PHOTO_SIZES = 10;

// QM_LOG_FROM with an arrow in front: "->" into a step and "<-" out of it, "=>" and "<=" for the whole page.
#define LOG_PHOTO_ARROW(unLevel, szArrow, place, szFormat, ...)                                                        \
    do {                                                                                                               \
        if (IsLogging())                                                                                               \
            WriteDebugLog(unLevel, "", szArrow, "[%s:%d] %s " szFormat, place.szFile, place.nLine,                     \
                          place.szFunction __VA_OPT__(, ) __VA_ARGS__);                                                \
    } while (false)

// Writes "in" when a step begins and "out" on every way out of it.
class PhotoScope
{
  public:
    explicit PhotoScope(const LogPlace &place, std::uint32_t unLevel = LOG_PHOTO_STEP)
        : m_place(place), m_unLevel(unLevel)
    {
        LOG_PHOTO_ARROW(m_unLevel, "->", m_place, "in\n");
    }
    PhotoScope(const PhotoScope &) = delete;
    PhotoScope &operator=(const PhotoScope &) = delete;
    ~PhotoScope() { LOG_PHOTO_ARROW(m_unLevel, "<-", m_place, "out\n"); }

  private:
    LogPlace m_place;
    std::uint32_t m_unLevel;
};
} // namespace toning

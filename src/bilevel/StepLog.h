// The steps of the threshold write "in" and "out" in small letters, and their result without a name.
#pragma once

#include "base/Log.h"

class StepLog
{
  public:
    explicit StepLog(const LogPlace &place, const char *szDash = "") : m_place(place), m_szDash(szDash)
    {
        QM_LOG_FROM(LOG_PLAIN, m_place, "%sin\n", m_szDash);
    }
    StepLog(const StepLog &) = delete;
    ~StepLog()
    {
        if (!m_bOut)
            QM_LOG_FROM(LOG_PLAIN, m_place, "%sout\n", m_szDash);
    }

    std::int32_t Out(std::int32_t lResult)
    {
        m_bOut = true;
        QM_LOG_FROM(LOG_PLAIN, m_place, "out: %d\n", lResult);
        return lResult;
    }

  private:
    const LogPlace m_place;
    const char *const m_szDash;
    bool m_bOut = false;
};

#include "base/CrashLog.h"

#include "support/Files.h"

#include <gtest/gtest.h>

TEST(CrashLog, EndsTheReportWhereTheCodeCannotBeRead)
{
    std::remove(CrashLogPath());
    platform::Fault fault{platform::FAULT_ACCESS, reinterpret_cast<void *>(16), nullptr, -1};
    EXPECT_EQ(LogException(fault), 1);
    const std::string report = ReadFile(CrashLogPath());
    EXPECT_NE(report.find("Exception Code:    0xC0000005\nException Description:    "), std::string::npos);
    EXPECT_EQ(report.find("Reason:"), std::string::npos);
    EXPECT_TRUE(report.ends_with("\n\n0x10:\t")) << report;
}

TEST(CrashLog, AddsLinesThatFitTheirBuffer)
{
    constexpr char LINE[] = "Exception thrown by: Somebody\n";
    std::remove(CrashLogPath());
    EXPECT_EQ(AppendCrashLog(LINE, sizeof LINE - 1), sizeof LINE);
    EXPECT_EQ(AppendCrashLog(LINE, sizeof LINE), 0u);
    EXPECT_EQ(ReadFile(CrashLogPath()), LINE);
}

TEST(CrashLog, StopsAtAMegabyte)
{
    WriteFile(CrashLogPath(), std::string((1 << 20) - 1, '.'));
    LogException({platform::FAULT_ARITHMETIC});
    const std::size_t nFull = ReadFile(CrashLogPath()).size();
    EXPECT_GT(nFull, 1u << 20);
    LogException({platform::FAULT_ARITHMETIC});
    AppendCrashLog("more", 5);
    EXPECT_EQ(ReadFile(CrashLogPath()).size(), nFull);
    std::remove(CrashLogPath());
}

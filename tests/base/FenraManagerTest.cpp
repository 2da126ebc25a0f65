#include "base/FenraManager.h"

#include "base/Settings.h"
#include "Quillmarch.h"
#include "support/DebugLog.h"
#include "support/TcpServer.h"

#include <chrono>
#include <gtest/gtest.h>

namespace
{
constexpr char TOKEN[] = "0123456789abcdef";

// The settings file names a server, or nothing.
class Upload : public testing::Test
{
  protected:
    void UseSettings(const std::string &lines)
    {
        WriteFile(m_folder.File("Quillmarch.ini"), "[Quillmarch]\n" + lines);
        ResetIniCache();
        SetQuillmarchINIPath(m_folder.Path().c_str());
    }
    void TearDown() override
    {
        SetQuillmarchINIPath(nullptr);
        ResetIniCache();
    }
    TestFolder m_folder;
};
} // namespace

TEST_F(Upload, SendsOneRequestToTheAddressGiven)
{
    UseSettings(std::string("UPLOADTOKEN=") + TOKEN + "\n");
    const DebugLog log(0x8000000F);
    TcpServer server(Behaviour::Answer);
    Fenra_UploadData("a\0b", 3, "angle log/1", " ", "127.0.0.1", server.Port());
    EXPECT_EQ(server.Request(), "POST /debug/uploadlog?logtype=anglelog1&filename= HTTP/1.1\r\n"
                                "Host: 127.0.0.1:" +
                                    std::to_string(server.Port()) +
                                    "\r\n"
                                    "Authorization: Bearer " +
                                    TOKEN +
                                    "\r\n"
                                    "User-Agent: Mozilla/5.0 (Macintosh; Intel Mac OS X 10.12; rv:53.0) Gecko/20100101 "
                                    "Firefox/53.0\r\n"
                                    "Content-Type: text/plain\r\n"
                                    "Content-length: 3\r\n\r\n" +
                                    std::string("a\0b", 3));
    const std::string text = log.Text();
    EXPECT_NE(text.find("bytes received: 19\n"), std::string::npos);
    EXPECT_EQ(text.find(TOKEN), std::string::npos); // the token is nobody's who reads the log
}

TEST_F(Upload, UsesTheServerOfTheSettingsOrNone)
{
    const DebugLog log(0x80000001);
    Fenra_UploadData("body", 4, "type", "name", "300.1.1.1", 80);
    EXPECT_NE(log.Text().find("szIP = DEFAULT"), std::string::npos);
    EXPECT_EQ(log.Text().find("connect"), std::string::npos);

    UseSettings("UPLOADHOST=no-such-host.invalid\nUPLOADADDRESS=127.0.0.1\n");
    TcpServer server(Behaviour::Answer, 18080);
    Fenra_UploadData("body", 0, "type", "name", nullptr, 0);
    EXPECT_NE(server.Request().find("Host: no-such-host.invalid:18080\r\n"), std::string::npos);
    EXPECT_TRUE(server.Request().ends_with("Content-length: 0\r\n\r\n"));
}

TEST_F(Upload, NeverHangsAndNeverFails)
{
    const DebugLog log(0x80000001);
    const auto start = std::chrono::steady_clock::now();
    {
        TcpServer silent(Behaviour::StaySilent), closing(Behaviour::CloseAtOnce);
        Fenra_UploadData("body", 4, "type", "name", "127.0.0.1", silent.Port());
        const std::string body(1 << 22, 'x'); // more than the connection holds
        Fenra_UploadData(body.data(), std::int32_t(body.size()), "type", "name", "127.0.0.1", closing.Port());
    }
    Fenra_UploadData("body", 4, "type", "name", "127.0.0.1", 1); // nobody there
    Fenra_UploadData("body", -1, "type", "name", nullptr, 0);
    Fenra_UploadData(reinterpret_cast<void *>(16), 100, "type", "name", "127.0.0.1", 1);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(12));
    for (const char *szLine :
         {"recv failed: 110 (4)", "connect failed: 111", "input check failed", "exception catched"})
        EXPECT_NE(log.Text().find(szLine), std::string::npos) << szLine;
}

TEST(ParseDottedQuad, TakesFourNumbersUpTo255)
{
    constexpr struct {
        const char *szText;
        int nResult;
        std::uint8_t byLast;
    } CASES[] = {{"192.168.0.17", 4, 17},
                 {"1..2.3", 4, 3},
                 {"...", 4, 0},
                 {"1.2.3", 0, 0},
                 {"1.2.3.4.5", 0, 0},
                 {"1.2.3.256", 0, 0},
                 {"", 0, 0},
                 {"1.2.3.x", 0, 0},
                 {"0000000001.2.3.4", 4, 4},
                 {"00000000001.2.3.4", 0, 0},
                 {"1.2.3.4.", 0, 0}};
    for (const auto &c : CASES) {
        std::uint8_t aAddress[4] = {};
        EXPECT_EQ(ParseDottedQuad(c.szText, aAddress), c.nResult) << c.szText;
        EXPECT_EQ(aAddress[3], c.byLast) << c.szText;
    }
}

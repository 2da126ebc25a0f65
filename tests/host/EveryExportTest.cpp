// Every export does its work once in the shared library, on a page whose answer is known. The details are for the tests
// of the modules. A new export fails this test until it is called, through QM, here or in one of the Work files.
#include "host/Exports.h"
#include "support/TcpServer.h"

#include <atomic>
#include <malloc.h>

namespace
{
void ExpectIn(const std::string &text, const char *szPart)
{
    EXPECT_NE(text.find(szPart), std::string::npos) << szPart;
}

void CountStartsInTheLog()
{
    const TestFolder folder;
    EXPECT_EQ(QM(SetDebugMode)(0x80000003, folder.Path().c_str()), 0);
    std::uint32_t unFirst = 1, unSecond = 1;
    EXPECT_EQ(QM(InitializeLibEx)(nullptr, &unFirst), 0);
    EXPECT_EQ(QM(InitializeLibEx2)(nullptr, nullptr, 0, 0, &unSecond), 0);
    EXPECT_EQ(unFirst | unSecond, 0u);
    EXPECT_EQ(QM(TerminateLib)(), 0);
    EXPECT_EQ(QM(TerminateLib)(), 0);
    QM(SetDebugMode)(0, nullptr);
    const std::string log = ReadFile(folder.File("DebugLog.Log"));
    ExpectIn(log, "Out: Success, QMInitializeCount = 3");
    ExpectIn(log, "Out: TerminateLib, nQMInitializeCount = 1");
}

void StartWithASettingsFile()
{
    const TestFolder folder;
    WriteFile(folder.File("Quillmarch.ini"), "[Quillmarch]\nDEBUGLEVEL=3\nDEBUGPATH=" + folder.Path() + "\n");
    QM(TerminateLib)();
    QM(SetQuillmarchINIPath)(folder.Path().c_str());
    QM(SetAndroidAssetManager)(); // there is none on this system, and the file is read all the same
    EXPECT_EQ(QM(InitializeLib)(nullptr), 0);
    QM(SetDebugMode)(0, nullptr);
    ExpectIn(ReadFile(folder.File("DebugLog.Log")), "HasReadFromINI=1");
}

void GetAResultFromTheHostsAllocator()
{
    static std::atomic<void *> pFreed;
    const auto release = [](void *pBlock) { std::free(pFreed = pBlock); };
    QM(TerminateLib)();
    EXPECT_EQ(QM(SetAllocFunctions)(std::malloc, release, std::realloc, malloc_usable_size), 1);
    QM(InitializeLib)(nullptr);
    DrawnPage page(40, 30, Format::RGB);
    std::uint8_t *pDes = nullptr;
    EXPECT_EQ(Call(QM(ColorRegistration), page.data(), &pDes, &page.ni), SUCCESS);
    EXPECT_NE(pDes, nullptr);
    EXPECT_EQ(QM(FreeMemory)(pDes), 0);
    EXPECT_EQ(pFreed, pDes);
    QM(TerminateLib)();
    QM(SetAllocFunctions)(nullptr, nullptr, nullptr, nullptr);
    QM(InitializeLib)(nullptr);
}

void IdentifyLibraryAndModel()
{
    char szVersion[16] = "";
    EXPECT_GT(QM(GetQuillmarchVersion)(sizeof szVersion, szVersion), 0);
    EXPECT_EQ(NamesIn(szVersion, R"(^(\d+\.\d+\.\d+\.\d+)$)").size(), 1u) << szVersion;

    WriteFile("models.dat", std::string("Odvp\1\0\0\0", 8) + "0638abcd" + std::string(229, '\1'));
    for (const auto &[szID, lExpected] : {std::pair("ABCD0638", 0), {"ABCE0638", SS_NOTFOUND}}) {
        std::int32_t lStatus = 1;
        EXPECT_EQ(QM(IdentifyProductSetting)(szID, "./models.dat", &lStatus), 0);
        EXPECT_EQ(lStatus, lExpected) << szID;
    }
}

void UploadALog()
{
    TcpServer server(Behaviour::Answer);
    QM(Fenra_UploadData_Interface)("a line", 6, "scan", "today.log", "127.0.0.1", server.Port());
    ExpectIn(server.Request(), "logtype=scan&filename=today.log");
    ExpectIn(server.Request(), "\r\n\r\na line");
}
} // namespace

TEST(Host, GetsWorkDoneByEveryExport)
{
    const Installation installation;
    ASSERT_EQ(QM(InitializeLib)(nullptr), 0);
    WorkWithCrops();
    WorkWithPages();
    CountStartsInTheLog();
    GetAResultFromTheHostsAllocator();
    IdentifyLibraryAndModel();
    UploadALog();
    StartWithASettingsFile();
    EXPECT_EQ(QM(TerminateLib)(), 0);

    const std::set<std::string> declared = DeclaredExports();
    for (const std::string &name : declared)
        EXPECT_TRUE(installation.used.contains(name)) << name << " has not been called";
    EXPECT_EQ(installation.used.size(), declared.size());
}

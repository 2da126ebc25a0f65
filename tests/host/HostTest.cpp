// The library as a host program meets it: a file that is loaded, used through its header and unloaded.
#include "host/Library.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace
{
struct Page {
    std::vector<std::uint8_t> pixels, result;
    NIDATA ni = {};

    Page(std::uint32_t unWidth, std::uint32_t unHeight)
        : pixels(std::size_t(unWidth) * unHeight, 230), result(std::size_t(unWidth / 8) * unHeight)
    {
        for (std::size_t i = 0; i < pixels.size(); i += 97)
            pixels[i] = 20;
        ni.InImage.ScanMode = GRAYIMAGE;
        ni.InImage.Channels = 1;
        ni.InImage.BitsPerPixel = 8;
        ni.InImage.Pixel = ni.InImage.BytesPerLine = unWidth;
        ni.InImage.Line = unHeight;
        ni.InImage.XRes = ni.InImage.YRes = 200;
        ni.OutImage.OutMode = BWIMAGE;
        ni.OutImage.BW.Mode = BWMODE_DYNAMIC;
    }
};

void ExpectPageWorks(const Library &library)
{
    Page page(800, 600);
    std::uint8_t *pResult = page.result.data();
    std::int32_t lStatus = 1;
    page.ni.OutImage.BW.Compression = BWCOMPRESSION_G4TIFF;
    EXPECT_EQ(FUNCTION(library, lThreshold)(page.pixels.data(), &pResult, &page.ni, nullptr, &lStatus), 0);
    EXPECT_EQ(lStatus, 0);
    ASSERT_NE(pResult, page.result.data());
    EXPECT_EQ(pResult[0], 'I');
    EXPECT_EQ(FUNCTION(library, FreeMemory)(pResult), 0);
}

int nHostFaults = 0;
void HostHandler(int)
{
    std::_Exit(++nHostFaults == 1 ? 42 : 1);
}

std::string OutputOf(const std::string &command)
{
    std::string output;
    std::FILE *pPipe = popen(command.c_str(), "r");
    char aPart[4096];
    for (std::size_t n; (n = std::fread(aPart, 1, sizeof aPart, pPipe)) > 0;)
        output.append(aPart, n);
    return pclose(pPipe) == 0 ? output : "";
}
} // namespace

TEST(Host, FindsWhatTheHeaderDeclaresAndNothingElse)
{
    const std::set<std::string> declared = DeclaredExports();
    EXPECT_GT(declared.size(), 10u);
    EXPECT_EQ(NamesIn(OutputOf("nm -D --defined-only " LIBRARY_FILE), " [A-Za-z] (\\w+)\n"), declared);
}

TEST(Host, LoadsUsesAndUnloadsAgainAndAgain)
{
    for (int i = 0; i < 5; ++i) {
        {
            const Library library;
            std::uint32_t unResult = 1;
            char szVersion[sizeof QM_VERSION];
            EXPECT_EQ(FUNCTION(library, InitializeLib)(nullptr), 0);
            EXPECT_EQ(FUNCTION(library, InitializeLibEx)("", &unResult), 0);
            EXPECT_EQ(unResult, 0u);
            EXPECT_EQ(FUNCTION(library, GetQuillmarchVersion)(sizeof szVersion, szVersion), int(sizeof QM_VERSION) - 1);
            EXPECT_STREQ(szVersion, QM_VERSION);
            ExpectPageWorks(library);
            FUNCTION(library, TerminateLib)();
            if (i % 2 == 0) // a host may also forget one
                FUNCTION(library, TerminateLib)();
        }
        EXPECT_FALSE(Library::IsLoaded()); // while the thread team still sleeps
    }
}

TEST(Host, StartsAndWorksOnManyThreads)
{
    const Library library;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            FUNCTION(library, InitializeLib)(nullptr);
            ExpectPageWorks(library);
            FUNCTION(library, TerminateLib)();
        });
    for (std::thread &thread : threads)
        thread.join();
}

TEST(Host, ForksWhileItsThreadsWork)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer's allocator keeps its locks shut in the child";
#endif
    const Library library;
    const TestFolder folder;
    FUNCTION(library, SetDebugMode)(0x80000003, folder.Path().c_str()); // logs, so that more locks are in use
    std::atomic<bool> bDone{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            while (!bDone) {
                FUNCTION(library, InitializeLib)(nullptr);
                ExpectPageWorks(library);
                FUNCTION(library, TerminateLib)();
            }
        });
    for (int i = 0; i < 20; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(20); // a child that hangs is ended by a signal
            ExpectPageWorks(library);
            std::_Exit(testing::Test::HasFailure());
        }
        int nStatus = -1;
        waitpid(child, &nStatus, 0);
        EXPECT_EQ(nStatus, 0);
    }
    bDone = true;
    for (std::thread &thread : threads)
        thread.join();
}

TEST(HostDeathTest, KeepsItsOwnFaultHandler)
{
    // Its own faults are its own, also while the library is started.
    EXPECT_EXIT(
        {
            std::signal(SIGSEGV, HostHandler);
            const Library library;
            FUNCTION(library, InitializeLib)(nullptr);
            ExpectPageWorks(library);
            std::raise(SIGSEGV);
        },
        testing::ExitedWithCode(42), "");
}

TEST(HostDeathTest, EndsWhileTheLibraryIsStartedAndLogs)
{
    const TestFolder folder;
    EXPECT_EXIT(
        {
            static const Library library; // closed by a destructor, after main
            FUNCTION(library, SetDebugMode)(0xE0000003, folder.Path().c_str());
            FUNCTION(library, InitializeLib)(nullptr);
            ExpectPageWorks(library);
            std::exit(0);
        },
        testing::ExitedWithCode(0), "");
    const std::string log = ReadFile(folder.File("DebugLog.Log"));
    EXPECT_NE(log.find("Warning!!Calling in the wrong order, nQMInitializeCount=1"), std::string::npos);
    EXPECT_NE(log.find("Maximum memory usage"), std::string::npos);
}

TEST(HostDeathTest, StartsTheLibraryFromADestructorAfterItsEnd)
{
    const TestFolder folder;
    const auto host = [&] {
        static const Library *pLibrary;
        std::atexit([] { // runs after the library's own way out, which is registered later
            FUNCTION(*pLibrary, InitializeLib)(nullptr);
            ExpectPageWorks(*pLibrary);
            FUNCTION(*pLibrary, TerminateLib)();
            std::_Exit(testing::Test::HasFailure() ? 1 : 42);
        });
        pLibrary = new Library;
        FUNCTION(*pLibrary, SetQuillmarchINIPath)(folder.Path().c_str());
        std::exit(0);
    };
    WriteFile(folder.File("Quillmarch.ini"), "[Quillmarch]\nDEBUGLEVEL=3\nDEBUGPATH=" + folder.Path() + "\n");
    EXPECT_EXIT(host(), testing::ExitedWithCode(42), "");
    EXPECT_NE(ReadFile(folder.File("DebugLog.Log")).find("HasReadFromINI=1"), std::string::npos);
}

// From the given one on, no allocation of the C++ library succeeds.
#ifndef __SANITIZE_ADDRESS__ // which has an operator new of its own
static int nNewsLeft = -1;

[[gnu::noinline, gnu::visibility("default")]] void *operator new(std::size_t nSize)
{
    void *pBlock = nNewsLeft == 0 ? nullptr : std::malloc(nSize);
    if (!pBlock)
        throw std::bad_alloc();
    nNewsLeft -= nNewsLeft > 0;
    return pBlock;
}

TEST(Host, GetsItsAnswerWhenThereIsNoMemoryForTheCrashReport)
{
    const Library library;
    const auto pfnThreshold = FUNCTION(library, lThreshold);
    const auto pfnSetPath = FUNCTION(library, SetQuillmarchINIPath);
    const auto files = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); };
    const auto nFiles = files();
    Page page(80, 60);
    std::uint8_t *pResult = page.result.data();
    for (int nNews = 0; nNews < 80; ++nNews) {
        nNewsLeft = nNews;
        const std::int32_t lResult =
            pfnThreshold(reinterpret_cast<std::uint8_t *>(16), &pResult, &page.ni, nullptr, nullptr);
        pfnSetPath("/a/folder/with/a/name/too/long/for/a/small/string");
        nNewsLeft = -1;
        EXPECT_EQ(lResult, ERR_EXCEPTION);
    }
    EXPECT_EQ(files(), nFiles);
}

TEST(Host, GetsItsAnswerWhenThereIsNoMemoryToListAFolder)
{
    const Library library;
    const auto pfnCorrect = FUNCTION(library, OMRCorrection);
    const TestFolder folder;
    WriteFile(folder.File("a name too long for a small string.txt"), "");
    Page page(80, 60);
    std::int32_t lResult = ERR_LOWMEMORY;
    for (int nNews = 0; lResult == ERR_LOWMEMORY && nNews < 80; ++nNews) {
        std::uint8_t *pResult = nullptr;
        nNewsLeft = nNews;
        lResult = pfnCorrect(page.pixels.data(), &pResult, &page.ni, folder.Path().c_str(), nullptr);
        nNewsLeft = -1;
    }
    EXPECT_EQ(lResult, ERR_ENGINE); // the folder holds no template
}
#endif

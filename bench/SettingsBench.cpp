// Looking up tuning values, as the modules do dozens of times for a page.
#include "base/ProductData.h"
#include "base/Settings.h"
#include "Quillmarch.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace
{
constexpr int MODELS = 50, KEYS = 100;

// A settings file of the usual size: all models have most keys, the library's section has all.
void WriteSettings(const std::string &folder)
{
    // The stream closes on return, so the file is complete before the caller passes on its folder.
    // An existing file is overwritten.
    std::ofstream file(folder + "/Quillmarch.ini");
    for (int nModel = 0; nModel < MODELS; ++nModel) {
        file << "[" << 10000000 + nModel << "]\nModelSeries=10000000\n";
        // Starts at 1, so key 0 stands in no model's section but only in the library's at the end
        // of the file.
        for (int nKey = 1; nKey < KEYS; ++nKey)
            file << "SomeTuningValue" << nKey << "=" << nKey << "\n";
    }
    file << "[Quillmarch]\nSomeTuningValue0=5\n";
}

void BM_ReadScannerSettings(benchmark::State &state, const char *szModel, const char *szKey)
{
    // One thread prepares the file for all. The others wait at the start of the loop until each
    // thread has arrived there, so none looks up a value before the path is set and the cache is
    // reset.
    if (state.thread_index() == 0) {
        const std::string folder = std::filesystem::temp_directory_path() / "quillmarch-bench";
        std::filesystem::create_directory(folder);
        WriteSettings(folder);
        SetQuillmarchINIPath(folder.c_str());
        ResetIniCache();
    }
    for (auto _ : state)
        benchmark::DoNotOptimize(ReadScannerSettings(szModel, szKey));
}

void BM_GetProductData(benchmark::State &state)
{
    // Each thread has its own variable, so the threads don't contend for the output.
    std::uint32_t unValue = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(GetProductData(nullptr, nullptr, 40, &unValue));
}
} // namespace

// The three lookups differ in where the key stands: in the section of the model, the 21st of 50,
// only in the library's section, or nowhere.
BENCHMARK_CAPTURE(BM_ReadScannerSettings, of_the_model, "10000020", "SomeTuningValue50")->Threads(1)->Threads(8);
BENCHMARK_CAPTURE(BM_ReadScannerSettings, of_the_library, "10000020", "SomeTuningValue0")->Threads(1)->Threads(8);
BENCHMARK_CAPTURE(BM_ReadScannerSettings, missing, "10000020", "NoSuchValue")->Threads(1)->Threads(8);
BENCHMARK(BM_GetProductData)->Threads(1)->Threads(8);

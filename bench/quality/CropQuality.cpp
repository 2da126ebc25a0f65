// How often crops go wrong: simulated fed sheets and flatbeds with known truth, in groups by backing and difficulty. A
// checksum in the tests tells that a change moves some page; the shares printed here tell whether that is for the
// better. Only exports are called, where possible the one that measures without making an image, and the same seed
// draws the same scans for every library.
#include "quality/RandomBeds.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <numbers>
#include <numeric>
#include <stb/stb_image_write.h>
#include <string>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace
{
constexpr char USAGE[] = R"(crop-quality [--pages N] [--seed N] [--save FOLDER]

Prints for each group of N simulated scans (400) the share on which
  a call fails, or finds more or fewer documents than there are
  print is lost, more than 1 mm deep
  paper is lost, more than 2 mm deep, printed or not
  backing is kept, more than 2 mm wide
  a document stays askew, by more than half a degree
and saves the five worst of each group in the folder, with the crops in red. Rears, folded pages and the later sheets of
runs are cropped for it and judged by their edges alone, not by print and skew; the folder gets the results.

LD_LIBRARY_PATH=BUILD crop-quality measures the library of another build on the same scans.
)";

// Set as docs/driver.md advises.
NIDATA RecordOf(const DrawnPage &scan, bool bFlatbed)
{
    NIDATA ni = scan.ni;
    ni.InImage.ScanType = bFlatbed ? FLATBED : SIMPLEX;
    if (!bFlatbed && ni.InImage.BackgroundColor <= 60) {
        ni.InImage.BackgroundColor = 20;
        ni.InImage.BackgroundType = BACKING_USERDEFINED;
    }
    ni.OutImage.AutoCrop = AUTOCROP_CROP | (bFlatbed ? AUTOCROP_SEVERAL_DOCUMENTS : 0);
    ni.OutImage.Rotate = ROTATE_DESKEW;
    return ni;
}

// The nearest point that the scan shows.
PixelPoint OntoScan(const Bed &bed, PixelPoint point)
{
    const double dPixels = bed.nDpi / 25.4;
    return {std::clamp(point.x, 0.0, bed.dWidth * dPixels), std::clamp(point.y, 0.0, bed.dHeight * dPixels)};
}

bool IsOnScan(const Bed &bed, PixelPoint point)
{
    const PixelPoint shown = OntoScan(bed, point);
    return shown.x == point.x && shown.y == point.y;
}

// A paper or a crop as it lies on the scan. Lengths are pixels.
struct Frame {
    PixelPoint origin; // its top left corner
    double dWidth, dHeight, dAngle;

    PixelPoint At(double dRight, double dDown) const { return Turned(dRight, dDown, dAngle, origin); }
    // How far beyond its edges a point lies; less than 0 inside.
    double Beyond(PixelPoint point) const
    {
        const PixelPoint own = Turned(point.x - origin.x, point.y - origin.y, -dAngle, {0, 0});
        return std::max({-own.x, own.x - dWidth, -own.y, own.y - dHeight});
    }
    // The most of what the scan shows of another frame.
    double MostBeyond(const Frame &other, const Bed &bed) const
    {
        double dMost = 0;
        for (double d = 0; d <= 1; d += 1.0 / 32)
            for (const PixelPoint point : {other.At(d * other.dWidth, 0), other.At(d * other.dWidth, other.dHeight),
                                           other.At(0, d * other.dHeight), other.At(other.dWidth, d * other.dHeight)})
                dMost = std::max(dMost, Beyond(OntoScan(bed, point)));
        return dMost;
    }

  private:
    static PixelPoint Turned(double dX, double dY, double dDegrees, PixelPoint from)
    {
        const double dTurn = dDegrees * std::numbers::pi / 180, dSin = std::sin(dTurn), dCos = std::cos(dTurn);
        return {from.x + dX * dCos - dY * dSin, from.y + dX * dSin + dY * dCos};
    }
};

// The crops that the library would make, on a flatbed to a few pixels. None after a failure.
std::vector<Frame> CropsOf(const DrawnPage &scan, bool bFlatbed)
{
    NIDATA ni = RecordOf(scan, bFlatbed);
    DocPlace aPlaces[20] = {}, *pPlaces = aPlaces;
    const std::int32_t lRoom = 20;
    std::int32_t lFound = 0;
    std::vector<Frame> crops;
    if (DeskewCropOnlyDetectAngle(scan.data(), &pPlaces, &ni, &lRoom, &lFound) == 0)
        for (const DocPlace &place : std::span(aPlaces, std::size_t(lFound < 0 ? lRoom : lFound)))
            crops.push_back(
                {{double(place.x), double(place.y)}, double(place.Width), double(place.Height), place.Angle / 128.0});
    return crops;
}

// The first and the last print of each row, in millimetres from the paper's top left corner.
const std::vector<PixelPoint> &PrintOn(const PaperOnBed &paper)
{
    static std::map<std::pair<std::string, int>, std::vector<PixelPoint>> prints;
    std::vector<PixelPoint> &print = prints[{paper.szPage, paper.nQuarterTurns}];
    if (!print.empty())
        return print;
    const DrawnPage scan = Flat({.dWidth = paper.dWidth,
                                 .dHeight = paper.dHeight,
                                 .colour = 255,
                                 .szPage = paper.szPage,
                                 .nQuarterTurns = paper.nQuarterTurns},
                                127);
    for (int y = 0; y < scan.Height(); ++y) {
        const auto isPrint = [&](int x) { return scan.At(x, y).Level() < 170; };
        int nFirst = 0, nLast = scan.Width() - 1;
        while (nFirst <= nLast && !isPrint(nFirst))
            ++nFirst;
        while (nFirst <= nLast && !isPrint(nLast))
            --nLast;
        if (nFirst <= nLast)
            print.insert(print.end(), {{nFirst / 5.0, y / 5.0}, {nLast / 5.0, y / 5.0}});
    }
    return print;
}

// The worst on a scan, in millimetres and degrees.
struct Faults {
    bool bMiscounted = false;
    double dPrint = 0, dPaper = 0, dBacking = 0, dSkew = 0;

    double Weight() const { return 100 * bMiscounted + 10 * dPrint + dPaper + dBacking + dSkew; }
};

Faults FaultsOf(const Bed &bed, const std::vector<Frame> &crops)
{
    const double dPixels = bed.nDpi / 25.4; // a millimetre
    Faults faults = {.bMiscounted = crops.size() != bed.papers.size()};
    const auto note = [&](double &dWorst, double dFault) { dWorst = std::max(dWorst, dFault); };
    for (const PaperOnBed &document : bed.papers) {
        const Frame paper = {PlaceOnScan(bed, document, 0, 0), document.dWidth * dPixels, document.dHeight * dPixels,
                             document.dAngle};
        const PixelPoint centre = paper.At(paper.dWidth / 2, paper.dHeight / 2);
        const auto crop = std::ranges::find_if(crops, [&](const Frame &crop) { return crop.Beyond(centre) < 0; });
        if (crop == crops.end())
            continue;
        for (const PixelPoint &print : PrintOn(document))
            if (const PixelPoint point = paper.At(print.x * dPixels, print.y * dPixels); IsOnScan(bed, point))
                note(faults.dPrint, crop->Beyond(point) / dPixels);
        note(faults.dPaper, crop->MostBeyond(paper, bed) / dPixels);
        note(faults.dBacking, paper.MostBeyond(*crop, bed) / dPixels);
        note(faults.dSkew, std::abs(crop->dAngle - document.dAngle));
    }
    return faults;
}

// Crops both scans as a run, as drivers do, and gives the second page. A folded page comes whole with the rear.
DrawnPage CropSecond(const std::vector<RandomScan> &scans, Scene scene)
{
    DrawnPage page;
    NIDATA ni = {};
    for (const RandomScan &scan : scans) {
        ni = RecordOf(scan.scan, false);
        ni.InImage.ScanType = scene == Scene::LATER ? SIMPLEX : DUPLEX;
        ni.InImage.CurPages = std::uint16_t(&scan - &scans[0] + 1);
        ni.OutImage.Merge2Side = scene == Scene::FOLDED ? MERGE_SIDES : 0;
        Result result;
        std::int32_t lStatus = 0;
        const bool bCropped = DeskewCrop(scan.scan.data(), &result.pDes, &ni, nullptr, &lStatus) == 0 && result.pDes;
        page = bCropped ? DrawnPage(result.View(ni, Format::RGB), scan.bed.nDpi) : DrawnPage();
    }
    std::int32_t lLines = 0;
    DeskewCropCont(nullptr, nullptr, &ni, nullptr, nullptr, &lLines); // ends the run
    return page;
}

// By the marks on a page that should have this size in millimetres. What is amiss at a fold counts too.
Faults FaultsOfPage(const DrawnPage &page, double dWidth, double dHeight)
{
    int xFirst = page.Width(), xLast = -1, yFirst = page.Height(), yLast = -1;
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 0; x < page.Width(); ++x)
            if (const Colour colour = page.At(x, y); std::min(colour.byRed, colour.byBlue) > colour.byGreen + 120) {
                xFirst = std::min(xFirst, x);
                xLast = std::max(xLast, x);
                yFirst = std::min(yFirst, y);
                yLast = std::max(yLast, y);
            }
    Faults faults = {.bMiscounted = xLast < 0};
    const auto compare = [&](int nPixels, double dMillimetres) {
        const double dTooMuch = nPixels * 25.4 / page.ni.InImage.XRes - dMillimetres;
        faults.dBacking = std::max(faults.dBacking, dTooMuch);
        faults.dPaper = std::max(faults.dPaper, -dTooMuch);
    };
    constexpr double INSET = MARK_INSET - MARK_SIZE / 2;
    compare(xFirst, INSET);
    compare(xLast - xFirst, dWidth - 2 * INSET);
    compare(page.Width() - 1 - xLast, INSET);
    compare(yFirst, INSET);
    compare(yLast - yFirst, dHeight - 2 * INSET);
    compare(page.Height() - 1 - yLast, INSET);
    return faults;
}

void Save(const std::string &file, const DrawnPage &scan, const std::vector<Frame> &crops)
{
    DrawnPage picture = scan.As(Format::RGB);
    for (const Frame &crop : crops)
        for (double d = 0; d < 1; d += 0.0002)
            for (const PixelPoint point : {crop.At(d * crop.dWidth, 0), crop.At(d * crop.dWidth, crop.dHeight),
                                           crop.At(0, d * crop.dHeight), crop.At(crop.dWidth, d * crop.dHeight)})
                picture.Fill(int(point.x) - 1, int(point.y) - 1, 3, 3, {255, 0, 0});
    stbi_write_jpg(file.c_str(), picture.Width(), picture.Height(), 3, picture.data(), 80);
}

// Saves the scan with the crops in red, or the page that came with the second of two scans, where a file is named.
Faults Try(const BedGroup &group, unsigned unSeed, const std::string &file = "")
{
    const std::vector<RandomScan> scans = RandomScans(group, unSeed);
    const auto &[bed, scan] = scans[0];
    if (scans.size() > 1) {
        const DrawnPage page = CropSecond(scans, group.scene);
        if (!file.empty())
            Save(file, page, {});
        return FaultsOfPage(page, bed.papers[0].dWidth * (group.scene == Scene::FOLDED ? 2 : 1), bed.papers[0].dHeight);
    }
    const std::vector<Frame> crops = CropsOf(scan, group.IsFlatbed());
    if (!file.empty())
        Save(file, scan, crops);
    return FaultsOf(bed, crops);
}

struct Options {
    int nPages = 400;
    unsigned unSeed = 1;
    std::string folder;

    unsigned SeedOf(int nScan) const { return unSeed * 1000003 + unsigned(nScan); }
};

// Shares the scans out among processes, since crops take turns within one.
std::span<Faults> Measure(const Options &options)
{
    const int nScans = int(std::size(GROUPS)) * options.nPages, nProcesses = int(std::thread::hardware_concurrency());
    void *pShared = mmap(nullptr, nScans * sizeof(Faults), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    const std::span all(static_cast<Faults *>(pShared), std::size_t(nScans));
    for (Faults &faults : all)
        faults.bMiscounted = true; // also when its process dies
    for (const PaperOnBed &sheet : SHEETS)
        PrintOn(sheet); // once for all processes
    for (int nProcess = 0; nProcess < nProcesses; ++nProcess) {
        if (fork() != 0)
            continue;
        InitializeLib(nullptr);
        for (int i = nProcess; i < nScans; i += nProcesses)
            all[i] = Try(GROUPS[i / options.nPages], options.SeedOf(i));
        _exit(0);
    }
    while (wait(nullptr) > 0)
        ;
    return all;
}

void SaveWorst(const Options &options, int nGroup, std::span<const Faults> group)
{
    std::vector<int> pages(group.size());
    std::iota(pages.begin(), pages.end(), 0);
    std::ranges::sort(pages, std::greater(), [&](int nPage) { return group[nPage].Weight(); });
    pages.resize(std::min<std::size_t>(pages.size(), 5));
    for (const int nPage : pages)
        Try(GROUPS[nGroup], options.SeedOf(nGroup * options.nPages + nPage),
            options.folder + "/" + GROUPS[nGroup].szName + " " + std::to_string(nPage) + ".jpg");
}
} // namespace

int main(int argc, char **argv)
{
    Options options;
    for (int i = 1; i < argc; i += 2) {
        const std::string name = argv[i];
        if (i + 1 < argc && name == "--pages")
            options.nPages = std::atoi(argv[i + 1]);
        else if (i + 1 < argc && name == "--seed")
            options.unSeed = unsigned(std::atoi(argv[i + 1]));
        else if (i + 1 < argc && name == "--save")
            options.folder = argv[i + 1];
        else
            return std::fputs(USAGE, stderr), 1;
    }
    const std::span<const Faults> all = Measure(options);
    std::printf("%-34s %8s %8s %8s %8s %8s\n", "of 100 scans", "count", "print", "paper", "backing", "askew");
    InitializeLib(nullptr);
    for (int nGroup = 0; nGroup < int(std::size(GROUPS)); ++nGroup) {
        const std::span group = all.subspan(std::size_t(nGroup * options.nPages), std::size_t(options.nPages));
        const auto share = [&](auto isBad) {
            return 100.0 * double(std::ranges::count_if(group, isBad)) / options.nPages;
        };
        std::printf("%-34s %8.1f %8.1f %8.1f %8.1f %8.1f\n", GROUPS[nGroup].szName,
                    share([](const Faults &faults) { return faults.bMiscounted; }),
                    share([](const Faults &faults) { return faults.dPrint > 1; }),
                    share([](const Faults &faults) { return faults.dPaper > 2; }),
                    share([](const Faults &faults) { return faults.dBacking > 2; }),
                    share([](const Faults &faults) { return faults.dSkew > 0.5; }));
        if (!options.folder.empty())
            SaveWorst(options, nGroup, group);
    }
    TerminateLib();
}

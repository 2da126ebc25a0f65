// One call on one side's stream, and its steps.
#pragma once

#include "base/List.h"
#include "carrier/FormPaper.h"
#include "carrier/formpaper/Detection.h"
#include "carrier/formpaper/StreamRows.h"

namespace formpaper
{
// Inches.
constexpr double LONGEST_PAPER = 20, LARGEST_OVERLAP = 1;
constexpr double LOOK_AHEAD = 3; // below a page, before it is cut
constexpr double NEAR_END = 0.4; // a page that ends so close to the end of the paper ends there

// A stream whose top edge has not shown is searched again with every strip: these rows need no second look.
struct SeenRows {
    LastingList<int> profile; // from the first row above the page on
    Backing backing;          // by which they were counted
};

// What lasts of a side from call to call. Width, format and resolution are those of its first strip.
struct CFPImage {
    StreamRows rows; // false while the side has no stream
    Resolution resolution;
    int nCurrentPage = 0; // pages that are out
    bool nHaveCropTop = false;
    std::optional<int> nCropEOP;    // the row at which the paper ends, sought once the stream has ended
    std::optional<Backing> backing; // measured
    SeenRows seen;
};

// The request in rows.
struct CFPInfo {
    bool nIsFinished;
    int nPaperLength;
    int nHolesNum; // 0 for none
    int nOverlappedT, nOverlappedB;
    Backing backing;
    bool nDoCrop;
    CFPCutMode nCutMode;
};

// Where a page goes.
class PageRoom
{
  public:
    // The usual room is that of the longest paper with both overlaps.
    PageRoom(std::uint8_t **pDes, Format format, int nWidth, int nYResolution);

    bool Prepare(); // makes a block where the caller has given none. It is the caller's only with a page in it.
    int MostRows() const;
    bool Put(const ConstPage &rows);

    Page page; // once it is out

  private:
    std::uint8_t **m_pDes;
    Format m_format;
    int m_nUsualRows;
    std::uint64_t m_unUsualSize;
    Buffer<std::uint8_t> m_block;
};

struct EngineAnswer {
    int nMessage = MSG_SUCCESS; // MSG_NOTHINGFOUND: no paper was found, and the page is all that came in
    bool nIsOutputFinished = false;
};

// A failure and the stream's last page both leave the side idle.
EngineAnswer QMCFPContFormPaper(CFPImage &image, int nSide, const CFPInfo &info, const ConstPage &strip,
                                Resolution resolution, PageRoom &room);
void QMCFPReset(CFPImage &image, int nSide);

// ---- The steps. Those that give a bool give false when there is no memory.

// All that is found anew in each call.
struct PageSearch {
    CFPImage &image;
    const CFPInfo &info;
    Backing backing = image.backing.value_or(info.backing);
    bool nDoGetCropEOP = image.nCropEOP.has_value(); // the paper is known to end at nCropEOP
    int nCropEOP = image.nCropEOP.value_or(image.rows.Height());
    bool bHasSides = false;
    Span paper = {0, image.rows.Width()}; // its columns
    // Whether the window comes from the sprocket holes.
    bool nGetHole = false;
    Span window = {};            // the rows in which the page should end
    std::optional<int> cut = {}; // where it does

    int Across(double dInches) const { return Dots(dInches, image.resolution.nX); }
    int Down(double dInches) const { return Dots(dInches, image.resolution.nY); }
    // How far the neighbours are by which an edge shows.
    int NeighbourAcross() const { return SomeDots(0.01, image.resolution.nX); }
    int NeighbourDown() const { return SomeDots(0.01, image.resolution.nY); }
    // Enough for a page with some holes of the next.
    int RowsToSearch() const
    {
        const int nHeight = image.rows.Height();
        return info.nIsFinished ? nHeight : std::min(nHeight, info.nPaperLength + 2 * Down(LOOK_AHEAD));
    }
};

// For a profile; false when there is no memory.
struct ProfileBuffer {
    explicit ProfileBuffer(int nLength)
        : block(MakeBufferRetry<int>(nLength)), entries(block.get(), block ? nLength : 0)
    {
        if (!block)
            LackOfMemory(LOG_HERE, nLength * sizeof(int));
    }
    explicit operator bool() const { return bool(block); }

    Buffer<int> block;
    Profile entries;
};

void MeasureBacking(PageSearch &search); // needs more rows than NeighbourDown
bool CutOffTop(PageSearch &search);
bool FindSides(PageSearch &search);
bool FindPaperEnd(PageSearch &search);

bool FindWindow(PageSearch &search);
bool FindCut(PageSearch &search);
int EndOfPage(const PageSearch &search);

// Row nRows becomes the top of the page in hand.
void cfpImageShift(CFPImage &image, const CFPInfo &info, int nRows);
} // namespace formpaper

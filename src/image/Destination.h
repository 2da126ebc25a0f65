// The one rule for *pDes, the place where a caller wants its result. What stands there is
//   - null: a new block is made, and is the caller's once the result is complete;
//   - the source itself: the result is made elsewhere and then copied there, or written there at once where the source
//     is no longer needed. One that is larger than the source's memory takes a new block in its place where the library
//     can give the old one back, and is refused otherwise;
//   - a block of ours: it is made larger where it must be;
//   - a block of the allocator that the host has installed: the same through that allocator, with Room::RESIZED;
//   - any other memory of the caller: taken to be large enough. If it is not, the fault comes before the work.
//
//     Destination destination(pDes, source);
//     if (const Outcome made = destination.Make(nWidth, nHeight, Format::GRAY); made.Failed())
//         return made;
//     Render(source, destination.page);
//     destination.HandOver();
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

// What an export promises its callers about a block that they hand in: that it is filled as it is, or that it is
// resized. Only with RESIZED must a block that is not ours come from the host's installed allocator, which is asked for
// its size.
enum class Room { AS_GIVEN, RESIZED };

// A source that nothing is read from any more only tells how much room there is, and is written over at once.
enum class SourceState { IN_USE, SPENT };

class Destination
{
  public:
    // The source may be a region of the buffer that *pDes points to. Without one, memory of the caller's own counts as
    // large enough wherever it lies.
    explicit Destination(std::uint8_t **pDes, const ConstPage &source = {}, Room room = Room::AS_GIVEN,
                         SourceState state = SourceState::IN_USE)
        : m_pDes(pDes), m_source(source), m_room(room), m_bSpent(state == SourceState::SPENT)
    {
    }

    // Sets the page. With 0 bytes a line it is packed; the padding of a new block is 0. NO_MEMORY, also for a page
    // without pixels, or ERR_BADVALUE with SS_ILLEGALDATA where a result does not fit in the place of its source.
    Outcome Make(int nWidth, int nHeight, Format format, int nBytesPerLine = 0);

    Page page; // where the result is to be written: never over a source in use

    // Without this call a new block is freed and a source in use stays whole. Afterwards the page is the one at *pDes.
    void HandOver();

  private:
    bool FitsSource() const;
    Outcome MakeOwnBlock(std::uint64_t unSize);
    Outcome MakeOverSource(std::uint64_t unSize);
    Outcome Enlarge(std::uint64_t unSize);

    std::uint8_t **m_pDes;
    ConstPage m_source;
    Room m_room;
    bool m_bSpent;
    Buffer<std::uint8_t> m_block;
    bool m_bCopyBack = false;
};

// Whether a page of the source's size that is written at pDes lies over the source.
bool LiesOver(const std::uint8_t *pDes, const ConstPage &source);

// A finished page, by the same rule. It may lie in *pDes itself.
Outcome HandOverCopy(std::uint8_t **pDes, const ConstPage &page, Room room = Room::AS_GIVEN);

// A finished result that lies elsewhere. *pDes may hold the source that it was made of.
Outcome HandOverResult(std::uint8_t **pDes, const ConstPage &result, const ConstPage &source);

// For a result that always comes in a block of its own. What *pDes held is given back, unless it is the caller's own.
void ReplaceDestination(std::uint8_t **pDes, Buffer<std::uint8_t> result);

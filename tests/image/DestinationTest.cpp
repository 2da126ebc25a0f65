/*
 * Checks where a result ends up when the caller's pointer is null, holds a block of the library,
 * is the source's own buffer or is memory of the host. Most tests go through Flip, which makes a
 * Destination, fills its page and hands it over; because the rows are reversed, overwriting the
 * source too early shows in the result. ScarceMemory limits and counts blocks. Tests that set the
 * host's allocator put the library's own back at the end, since it is shared.
 */
#include "image/Destination.h"

#include "base/Guard.h"
#include "support/Pages.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>

namespace
{
// An operation that would lose rows if it wrote over its source: upside down, and so many times below itself.
Outcome Flip(const ConstPage &src, std::uint8_t **pDes, int nTimes = 1, Room room = Room::AS_GIVEN)
{
    Destination destination(pDes, src, room);
    const Outcome made = destination.Make(src.nWidth, src.nHeight * nTimes, src.format);
    if (made.Failed())
        return made;
    // The remainder starts the flipped page again below itself: with 30 rows, row 30 is once more
    // the source's row 29.
    for (int y = 0; y < destination.page.nHeight; ++y)
        std::memcpy(destination.page.Row(y), src.Row(src.nHeight - 1 - y % src.nHeight), std::size_t(src.RowBytes()));
    // Until this call the rows may lie in another block than the one *pDes points to.
    destination.HandOver();
    EXPECT_EQ(destination.page.pPixels, *pDes);
    return made;
}

// A page of 40 by 30 gray pixels, 1200 bytes, black in its top ten rows. It is shared between
// tests, so those that write to it take a copy.
const DrawnPage &Source()
{
    static const DrawnPage PAGE = DrawnPage(40, 30).Fill(0, 0, 40, 10, 0);
    return PAGE;
}

bool IsFlipped(const std::uint8_t *pResult)
{
    return SamePixels(PackedView(pResult, 40, 30), DrawnPage(40, 30).Fill(0, 20, 40, 10, 0).View());
}

std::uint8_t *OurBlock(std::uint32_t unSize)
{
    return static_cast<std::uint8_t *>(AllocateMemory(nullptr, unSize, 0));
}
} // namespace

TEST(Destination, IsMadeOrMadeLargerWhereTheLibraryCan)
{
    // No room, too little room and exactly enough; in the last case the caller's block must stay
    // in use.
    for (const std::uint32_t unGiven : {0u, 10u, 1200u}) {
        Result result;
        std::uint8_t *const pGiven = result.pDes = OurBlock(unGiven);
        ASSERT_EQ(Flip(Source().View(), &result.pDes), SUCCESS);
        EXPECT_TRUE(IsFlipped(result.pDes));
        EXPECT_TRUE(unGiven < 1200 || result.pDes == pGiven);
    }
}

TEST(Destination, MayBeTheBufferOfTheSource)
{
    // Rows that are packed, padded or part of a larger page. The result is packed each time and
    // starts at the buffer's beginning.
    for (DrawnPage page : {Source(), Source().Padded(3), Source().AsRegion(5, 7)}) {
        std::uint8_t *pDes = page.data();
        ASSERT_EQ(Flip(page.View(), &pDes), SUCCESS);
        ASSERT_EQ(pDes, page.data());
        EXPECT_TRUE(IsFlipped(pDes));
    }
}

TEST(Destination, TakesTheRoomOfASourceThatHasBeenReadWithoutMoreMemory)
{
    const DrawnPage result = Source().As(Format::RGB);
    const ScarceMemory scarce(0);
    // The source gives 1200 bytes and an RGB row takes 120, so ten rows fit and eleven do not.
    // With no block to be had, the eleventh must lead to a refusal that leaves the page as it was.
    for (const int nRows : {10, 11}) {
        DrawnPage page = Source();
        std::uint8_t *pDes = page.data();
        const ConstPage rows = result.View().Region(0, 0, 40, nRows);
        const bool bFits = nRows == 10;
        EXPECT_EQ(HandOverResult(&pDes, rows, page.View()), bFits ? SUCCESS : BAD_DATA);
        EXPECT_EQ(SamePixels(PackedView(page.data(), 40, 10, Format::RGB), rows), bFits);
        EXPECT_EQ(page.pixels == Source().pixels, !bFits);
    }
}

// Callers forget to set their pointer to null. The library keeps such a large block, and hands it out again.
TEST(Destination, IsMadeAnewWhereTheCallerHasFreedIt)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "no block is kept under the sanitizer";
#endif
    const DrawnPage page(600, 500);
    for (const bool bReplaced : {false, true}) {
        Result result;
        result.pDes = OurBlock(300'000);
        FreeMemory(result.pDes);
        if (bReplaced)
            ReplaceDestination(&result.pDes, MakeBuffer<std::uint8_t>(300'000));
        else
            ASSERT_EQ(HandOverCopy(&result.pDes, page.View()), SUCCESS);
        // The pointer was stale before the call, so it has to hold a live block of full size now.
        EXPECT_GE(SizeOfBlock(result.pDes, false).value_or(0), 300'000u);
    }
}

TEST(Destination, OutgrowsItsSourceOnlyInABlockThatCanBeGivenBack)
{
    DrawnPage page = Source();
    std::uint8_t *pDes = page.data();
    // The page's buffer is not a block of the library, so it cannot grow from 1200 to 2400 bytes.
    EXPECT_EQ(Flip(page.View(), &pDes, 2), (Outcome{ERR_BADVALUE, SS_ILLEGALDATA}));
    EXPECT_EQ(page.pixels, Source().pixels);

    const ScarceMemory counted(10);
    Result result;
    ASSERT_EQ(HandOverCopy(&result.pDes, page.View()), SUCCESS);
    ASSERT_EQ(Flip(PackedView(result.pDes, 40, 30), &result.pDes, 2), SUCCESS);
    EXPECT_TRUE(IsFlipped(result.pDes + 1200));
    // Had the old block not been given back when the larger one took its place, two would be live.
    EXPECT_EQ(ScarceMemory::Live(), 1);
}

TEST(Destination, DoesNotTakeABlockOfOursForLongerThanItIs)
{
    // The source is padded, and its block ends with the last pixel.
    Result result;
    // Two rows 100 bytes apart with 40 pixels each end at byte 140. Taking the block for 2 * 100
    // bytes long would let the new page of 200 bytes run past its end.
    result.pDes = OurBlock(100 + 40);
    Destination destination(&result.pDes, ConstPage{result.pDes, 40, 2, 100, Format::GRAY});
    ASSERT_EQ(destination.Make(100, 2, Format::GRAY), SUCCESS);
    destination.HandOver();
    EXPECT_GE(SizeOfBlock(result.pDes, false), 200u);
}

TEST(Destination, AsksTheHostsAllocatorOnlyAboutBlocksThatAreResized)
{
    SetAllocFunctions(std::malloc, std::free, std::realloc, malloc_usable_size);
    // One buffer is on the stack, where asking malloc about its size would go wrong; the other is
    // far too small and has to be resized.
    std::uint8_t abyOwn[1200], *pOwn = abyOwn, *pHosts = static_cast<std::uint8_t *>(std::malloc(10));
    EXPECT_EQ(Flip(Source().View(), &pOwn), SUCCESS);
    EXPECT_TRUE(IsFlipped(abyOwn));
    EXPECT_EQ(Flip(Source().View(), &pHosts, 1, Room::RESIZED), SUCCESS);
    EXPECT_TRUE(IsFlipped(pHosts));
    FreeMemory(pHosts);

    // The source fills bytes 100 to 1299 of the block that is also to take the result.
    pHosts = static_cast<std::uint8_t *>(std::malloc(1300)); // with the source inside
    const Page inside = PackedView(pHosts + 100, 40, 30);
    CopyPixels(Source().View(), inside);
    EXPECT_EQ(Flip(inside, &pHosts, 1, Room::RESIZED), SUCCESS);
    EXPECT_TRUE(IsFlipped(pHosts));
    FreeMemory(pHosts);
    SetAllocFunctions(nullptr, nullptr, nullptr, nullptr);
}

TEST(Destination, ASmallBlockInFrontOfTheSourceIsNotTheSource)
{
    static std::uint8_t abyHeap[16 + 1200];
    const Page source = PackedView(abyHeap + 16, 40, 30);
    CopyPixels(Source().View(), source);
    // The array cannot go to the real realloc or free, so resizing just gives a new block, and its
    // size is reported as 16. The source begins right at that end and must not be mistaken for a
    // part of it.
    SetAllocFunctions(
        std::malloc, std::free, [](void *, std::size_t nSize) { return std::malloc(nSize); },
        [](void *pBlock) { return pBlock == abyHeap ? 16 : malloc_usable_size(pBlock); });
    std::uint8_t *pSmall = abyHeap;
    EXPECT_EQ(Flip(source, &pSmall, 1, Room::RESIZED), SUCCESS);
    SetAllocFunctions(nullptr, nullptr, nullptr, nullptr);
    EXPECT_TRUE(IsFlipped(pSmall));
    EXPECT_TRUE(SamePixels(source, Source().View()));
    FreeMemory(pSmall);
}

TEST(Destination, StaysAsItWasAfterAFailure)
{
    const ShortBuffer buffer;
    std::uint8_t *pShort = buffer.get(), *pNone = nullptr;
    EXPECT_TRUE(Guarded([&] { Flip(Source().View(), &pShort, 4); }));
    // The flipped page begins with a white row, so a 0 here means that the fault came before
    // anything was written.
    EXPECT_EQ(pShort[0], 0);

    const ScarceMemory scarce(1);
    // Reading beyond the short buffer faults after the one permitted block has been used up. The
    // next call therefore finds no memory, and the count of 0 shows that the block was released
    // despite the fault.
    EXPECT_TRUE(Guarded([&] { Flip(PackedView(buffer.get(), 100, 50), &pNone); }));
    EXPECT_EQ(Flip(Source().View(), &pNone), NO_MEMORY);
    EXPECT_EQ(pNone, nullptr);
    EXPECT_EQ(ScarceMemory::Live(), 0);
}

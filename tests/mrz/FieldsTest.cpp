/*
 * Checks how the votes on single characters become the fields of a travel document's zone. Votes
 * turn into candidates for a position, candidates into readings of a field, and readings into
 * whole second lines that agree with the last check digit. The later tests skip the page and write
 * a zone as text, where brackets hold the candidates of one position, the best first, as in
 * "L8989[0O]2C36". CheckedZone and WorkRecordOf take such lines, and the results are compared with
 * literals or with a plain search written out in the test.
 */
#include "mrz/Candidates.h"
#include "mrz/fields/MRDRead.h"

#include <gtest/gtest.h>
#include <random>

using namespace mrz;

namespace
{
using Texts = std::vector<std::string>;

// NUMBER ends in its check digit 6. DATES holds the birth date with its digit 2, the sex, and the
// expiry date with its digit 9. OPTIONAL is 14 characters, their digit 1, and the digit 0 over the
// whole line.
const std::string NAME = "P<GBRDOE<<JO", NUMBER = "L898902C36", DATES = "7408122F1204159",
                  OPTIONAL = "ZE184226B<<<<<10";
// 44 characters: number from 0, nationality from 10, birth date from 13, sex at 20, expiry date
// from 21, optional data from 28, its digit at 42 and the last digit at 43. The tests below
// replace and cut by these places.
const std::string SECOND = NUMBER + "GBR" + DATES + OPTIONAL;

// The recursion ends at 0 alone, so nCount must not be negative. With a bracket group as text it
// makes nCount positions, not nCount characters.
std::string Times(int nCount, const std::string &text)
{
    return nCount == 0 ? "" : text + Times(nCount - 1, text);
}

Texts NameReadings(const MRDResultRecord &record)
{
    // One string for a name part, with a space behind every reading, which is why the expected
    // texts end in a space too.
    Texts parts;
    for (const MRDNamePartRef &part : std::span(record.pNamePart, record.nNamePartCount)) {
        parts.emplace_back();
        for (const MRDResultEntry &entry : std::span(part.pFirst, part.nEntryCount))
            parts.back() += std::string(entry.pText) + " ";
    }
    return parts;
}
} // namespace

TEST(MRDFields, ZeroAndLetterOAreCandidatesTogetherWhereBothMayStand)
{
    // Spells a position as its best character, '!' if it is sure or a space if not, and then its
    // candidates in their order.
    const auto read = [](std::array<char, VOTERS> votes, Group group) {
        const MRDCharCandidates position = CandidatesOf(CountVotes(votes), group);
        return std::string{position.chChar, position.bSure ? '!' : ' '}.append(position.achCandidates, position.nCount);
    };
    EXPECT_EQ(read({'B', 'B', '?', 'B', 'B'}, MRD_MODE_ALNUM), "B!B");
    // 0 is best with three of five votes, but 8 was voted for first and so leads the candidates. O
    // had no vote and is added because both may stand here.
    EXPECT_EQ(read({'8', '0', '0', '8', '0'}, MRD_MODE_ALNUM), "0 80O");
    // With one vote each the first cast wins, and 0 joins as a sixth candidate.
    EXPECT_EQ(read({'O', 'D', 'Q', 'C', 'U'}, MRD_MODE_ALNUM), "O ODQCU0");
    // At two votes each 0 is best and comes first, although O was voted for earlier.
    EXPECT_EQ(read({'O', '0', '0', 'O', '?'}, MRD_MODE_ALNUM), "0 0O");
    // Where letters cannot stand, no O is added and the position stays sure.
    EXPECT_EQ(read({'0', '0', '0', '0', '0'}, MRD_MODE_DIGIT), "0!0");
    // Without any vote cast, '?' itself is the one candidate, and it is unsure.
    EXPECT_EQ(read({'?', '?', '?', '?', '?'}, MRD_MODE_ALPHA), "? ?");
}

TEST(MRDFields, EachPositionIsReadInItsAlphabetAndOneDigitMayBeAFiller)
{
    // Networks that answer the same to everything, by group.
    const auto secondLine = [](std::string_view answers) {
        // answers names the reply for mixed positions, for digits and for letters, in this order.
        // Every reply must be in the alphabet of its group, since its place there is used as an
        // index.
        MRDNetworkTable table;
        for (int i = 0; i < GROUPS * VOTERS; ++i) {
            const std::string_view alphabet = ALPHABETS[i / VOTERS];
            std::vector<double> weights(alphabet.size() * (GRID_SIZE + 1));
            // The biases lie behind all weights of the grid. With every weight 0 and a single bias
            // of 1, the chosen class wins whatever the input is.
            weights[alphabet.size() * GRID_SIZE + alphabet.find(answers[i / VOTERS])] = 1;
            MRDNetwork &network = table.networks[i / VOTERS][i % VOTERS];
            // ASSERT_EQ returns without a value and cannot stand in a lambda that returns a
            // string.
            EXPECT_EQ(MRDAddFullLayer(network, GRID_SIZE, int(alphabet.size()), MRD_ACT_SOFTMAX), 0);
            MRDSetWeights(network, weights.data());
        }
        MRDWorkRecord work{*FormOf('P', 2, 44)};
        // A blank page and empty boxes will do, because the biases alone decide.
        MRDReadData(DrawnPage(20, 20).View(), {2, 44, {}}, Classifier(table), work);
        std::string line;
        for (const MRDCharCandidates &position : work.positions[1])
            line += position.chChar;
        return line;
    };
    EXPECT_EQ(secondLine("X1<"), "XXXXXXXXX1<<<1111111<1111111XXXXXXXXXXXXXX11");
    // Place 42, the digit of the optional data, takes the filler that the letter networks see when
    // the digit networks read nothing. The last digit at 43 has no such way out and stays '?'.
    EXPECT_EQ(secondLine("X?<"), "XXXXXXXXX?<<<" + Times(7, "?") + "<" + Times(7, "?") + "XXXXXXXXXXXXXX<?");
    // The letter networks answer A here, which is no filler, so place 42 remains unread.
    EXPECT_EQ(secondLine("X?A").substr(41), "X??");
}

TEST(MRDFields, ASurePassportLiesInItsBlocksInOrder)
{
    // The sizes and the offset are fixed to the byte. A record that holds pointers can have an odd
    // size such as 173 only if it is packed.
    static_assert(sizeof(MRDResultRecord) == 173 && offsetof(MRDResultRecord, List) == 29 &&
                  sizeof(MRDResultEntry) == 16 && sizeof(MRDNamePartRef) == 12);
    const CheckedZone zone({NAME, SECOND});
    ASSERT_EQ(zone.nTransformed, 0);
    const std::pair<std::uint32_t, std::string> expected[] = {
        {101, "GBR"},    {102, "DOE"}, {102, "JO"},     {103, "L898902C3"},      {104, "GBR"},
        {105, "740812"}, {106, "F"},   {107, "120415"}, {108, "ZE184226B<<<<<"}, {109, SECOND}};
    const char *pText = zone.pTextPool;
    // Entries and texts both lie back to back. "GBR" takes four bytes with its closing zero, so
    // "DOE" must begin at byte 4 of the pool.
    for (const MRDResultEntry *pEntry = zone.pEntry; const auto &[unCode, text] : expected) {
        EXPECT_TRUE(pEntry->nCode == unCode && pEntry->nLength == text.size() && pEntry->pText == pText) << text;
        EXPECT_EQ(pText, text);
        // The length of the current entry moves the text on before the entry itself moves on.
        pText += pEntry++->nLength + 1;
    }
    EXPECT_TRUE(zone.List[MRD_LIST_CARDNUMBER].pFirst == nullptr && zone.pNamePart == zone.pNamePartBuf);
}

// A best reading that passes stands alone: in "L8989[0O]2C[3D]6" the D would pass as well, since
// it counts 13 and 3 leaves the same last digit, but it is not listed. When the best one fails,
// all combinations are searched and every one that passes is kept, as the four of
// "[L1]898902C[83D]6" show.
TEST(MRDFields, AFieldHasTheReadingsThatPassItsTest)
{
    const auto passport = [](const std::string &number, const std::string &nationality = "GBR",
                             const std::string &dates = DATES) {
        return Texts{NAME, number + nationality + dates + OPTIONAL};
    };
    const auto card = [](const std::string &number) {
        return Texts{"I<GBR" + number, DATES + "GBR" + Times(12, "<"), "A"};
    };
    // The weights 7, 3, 1 give L898902C3 the sum 147+24+9+56+27+0+14+36+3 = 316 and so the digit
    // 6. An unread character in place of the 9 counts -1, which makes 306 and again 6. Such a
    // reading is found while another position is searched, but is refused when no position has a
    // second candidate.
    const struct {
        const char *szName;
        // Number and dates carry their check digits. An unsure check digit leaves the passport
        // number without a reading, while the number of a card still gets one.
        Texts lines;
        int nList;
        // The order counts. Countries come in the order of the country table, and one that stands
        // there twice gives two readings and two lines. Of the sex only the best candidate counts,
        // so [EF] gives nothing. Fields without a test let their first position change fastest,
        // the others their last.
        Texts expected;
    } CASES[] = {
        {"the best reading passes", passport("L8989[0O]2C[3D]6"), MRD_LIST_NUMBER, {"L898902C3"}},
        {"another one does", passport("[EL]8989[O0]2C36"), MRD_LIST_NUMBER, {"L898902C3"}},
        {"the last changes fastest",
         passport("[L1]898902C[83D]6"),
         MRD_LIST_NUMBER,
         {"L898902C3", "L898902CD", "1898902C3", "1898902CD"}},
        {"wrong digit", passport("L898902C37"), MRD_LIST_NUMBER, {}},
        {"unread counts -1 in a search", passport("L8?8902C[38]6"), MRD_LIST_NUMBER, {"L8?8902C3"}},
        {"but is not confirmed", passport("L8?8902C36"), MRD_LIST_NUMBER, {}},
        {"unsure digit", passport("L8989[0O]2C3[68]"), MRD_LIST_NUMBER, {}},
        {"unsure digit of a card", card("L8989[0O]2C3[68]"), MRD_LIST_CARDNUMBER, {"L898902C3"}},
        {"countries in their order", passport(NUMBER, "[GC][HA][NE]"), MRD_LIST_NATIONALITY, {"CAN", "CHE", "CHN"}},
        {"a country that stands twice", passport(NUMBER, "J[EF]Y"), MRD_LIST_NATIONALITY, {"JEY", "JEY"}},
        {"and so its line", passport(NUMBER, "J[EF]Y"), MRD_LIST_SECONDLINE, Texts(2, passport(NUMBER, "JEY")[1])},
        {"the last country", passport(NUMBER, "ZAR"), MRD_LIST_NATIONALITY, {"ZAR"}},
        {"no country", passport(NUMBER, "D<<"), MRD_LIST_NATIONALITY, {}},
        {"and so no line", passport(NUMBER, "D<<"), MRD_LIST_SECONDLINE, {}},
        {"a date", passport(NUMBER, "GBR", "740[38]122F1204159"), MRD_LIST_BIRTHDATE, {"740812"}},
        {"an unsure sex", passport(NUMBER, "GBR", "7408122[FE]1204159"), MRD_LIST_SEX, {"F"}},
        {"no sex", passport(NUMBER, "GBR", "7408122[EF]1204159"), MRD_LIST_SEX, {}},
        {"a filler for a digit", {NAME, NUMBER + "GBR" + DATES + Times(16, "<")}, MRD_LIST_OPTIONAL, {Times(14, "<")}},
        {"no test: the first changes fastest",
         {"V<GBRA", NUMBER + "GBR" + DATES + "[AB]1[CD]<<<<<"},
         MRD_LIST_OPTIONAL,
         {"A1C<<<<<", "B1C<<<<<", "A1D<<<<<", "B1D<<<<<"}},
    };
    for (const auto &c : CASES)
        EXPECT_EQ(CheckedZone(c.lines).Texts(c.nList), c.expected) << c.szName;
}

TEST(MRDFields, AZoneWithoutItsFirstLetterIsBelievedWhenAllItsCheckDigitsAgree)
{
    // In chance the digit of the optional data is 2 instead of 1. The last digit is computed to
    // fit later, so it is the one digit that vouches for this line wrongly.
    const std::string empty = "GG5M311S<0JPN9620117M2300173" + Times(14, "<"), chance = SECOND.substr(0, 42) + "2";
    const std::string card = "I<GBRL898902C36" + Times(15, "<"), dates = DATES + "GBR" + Times(11, "<");
    // The last digit of a card covers the first line from place 5 on and, from the second, both
    // dates with their digits and the optional data. The sex is left out.
    const char chLast = CheckDigitOf("L898902C36" + Times(15, "<") + "74081221204159" + Times(11, "<"));
    // Computes the digit of the date and the last digit anew, so that the sums always agree and
    // the form of the date alone decides.
    const auto born = [](const std::string &date) {
        const std::string line = NUMBER + "GBR" + date + CheckDigitOf(date) + DATES.substr(7) + OPTIONAL.substr(0, 15);
        return Texts{NAME, line + CheckDigitOf(line.substr(0, 10) + line.substr(13, 7) + line.substr(21))};
    };
    // A filler counts 0 like the digit 0, so "6103<5" has the same check digit as "610305" and no
    // sum can tell them apart. Hence fillers in a date must run to its end and begin at the year,
    // the month or the day. The country is under no check digit, and "D<<" does no harm.
    const struct {
        const char *szName;
        Texts lines;
        bool bExpected;
    } CASES[] = {
        {"a passport", {NAME, SECOND}, true},
        {"of no known country", {NAME, std::string(SECOND).replace(10, 3, "D<<")}, true},
        {"another last digit", {NAME, std::string(SECOND).replace(43, 1, "1")}, false},
        {"an unsure one", {NAME, std::string(SECOND).replace(43, 1, "[08]")}, false},
        {"a visa that agrees with the last digit alone",
         {NAME, chance + CheckDigitOf(chance.substr(0, 10) + chance.substr(13, 7) + chance.substr(21))},
         false},
        {"no optional data", {NAME, empty + "<0"}, true},
        {"a visa without any", {NAME, empty + "<<"}, false},
        {"a card", {card, dates + chLast, "A"}, true},
        {"a card with a wrong character", {std::string(card).replace(20, 1, "1"), dates + chLast, "A"}, false},
        {"of somebody whose birthday is unknown", born("6103<<"), true},
        {"month and day", born("61<<<<"), true},
        {"the whole date", born("<<<<<<"), true},
        {"a filler for a zero of the day", born("6103<5"), false},
        {"behind one", born("61031<"), false},
        {"of the month", born("61<305"), false},
        {"of the year", born("6<0305"), false},
        {"a month of fillers before a day", born("61<<05"), false},
        {"fillers from within the month", born("610<<<"), false},
    };
    for (const auto &c : CASES)
        EXPECT_EQ(MRDAllDigitsAgree(WorkRecordOf(c.lines)), c.bExpected) << c.szName;
}

TEST(MRDFields, ANameIsCutAtItsFillers)
{
    // Unread characters in front of a part are dropped and a part of nothing else vanishes, but
    // "A?B?" keeps those behind its first letter. The six readings of the first part let the first
    // position change fastest.
    EXPECT_EQ(NameReadings(CheckedZone({"P<GBR?[AB]N[CDE]<?<A?B?<" + Times(25, "<") + "YZ", SECOND})),
              (Texts{"ANC BNC AND BND ANE BNE ", "A?B? ", "YZ "}));
    // 39 positions with five candidates would make 5^39 readings, so the best one stands alone.
    EXPECT_EQ(NameReadings(CheckedZone({"P<GBR" + Times(39, "[ABCDE]"), SECOND})), Texts{Times(39, "A") + " "});
    // The + 0 makes a plain value of the field, because EXPECT_EQ takes references and a packed
    // field cannot be bound to one.
    EXPECT_EQ(CheckedZone({"P<GBR" + Times(19, "A<") + "A", SECOND}).nNamePartCount + 0, 20u);
    EXPECT_TRUE(CheckedZone({"P<GBR", SECOND}).pNamePart == nullptr);
}

// All tuples of the fields' readings are put together and tested here, one by one.
TEST(MRDFields, WholeLinesAreTheFirstFiftyThatAgreeWithTheCompositeDigit)
{
    // The fixed seed repeats the same zones in each run.
    std::mt19937 random(1);
    int nWithSeveral = 0;
    for (unsigned unSeed = 0; unSeed < 200; ++unSeed) {
        const bool bCard = unSeed % 2;
        const Texts truth = AnyZoneText(bCard ? MRD_IDCARD : MRD_PASSPORT, unSeed).lines;
        Texts read = truth;
        // Going from right to left keeps the places still to come valid while one character grows
        // into four. The wrong character is put first, so that fields must be searched, except in
        // the last column, where the true one stays best. The sex is spared, as its second
        // candidate would not count.
        for (int nLine = 0; nLine < 2; ++nLine)
            for (int i = int(truth[nLine].size()) - 1; i >= 2; --i)
                if (random() % (nLine == 0 ? 25 : 6) == 0 && !(nLine == 1 && i == (bCard ? 7 : 20)))
                    if (const char chWrong = char('0' + random() % 10); chWrong != truth[nLine][i])
                        read[nLine].replace(i, 1,
                                            {'[', i + 1 == int(truth[1].size()) ? truth[nLine][i] : chWrong,
                                             i + 1 == int(truth[1].size()) ? chWrong : truth[nLine][i], ']'});
        const CheckedZone zone(read);

        // Writes every reading of a field into every line at nFirst. Fields spread later therefore
        // change fastest, and a field without readings leaves no line at all.
        const auto spread = [&](const Texts &lines, int nList, int nFirst) {
            Texts more;
            for (const std::string &line : lines)
                for (const std::string &reading : zone.Texts(nList))
                    more.push_back(std::string(line).replace(nFirst, reading.size(), reading));
            return more;
        };
        // Starts from the best characters, which stay in all places that no field overwrites, such
        // as the check digits.
        Texts best(2);
        for (int nLine = 0; nLine < 2; ++nLine)
            for (const MRDCharCandidates &position : CandidatesIn(read[nLine]))
                best[nLine] += position.chChar;
        Texts uppers = {best[0]}, lines = {best[1]};
        if (bCard)
            uppers = spread(spread(uppers, MRD_LIST_CARDNUMBER, 5), MRD_LIST_CARDOPTIONAL, 15);
        using Places = std::vector<std::pair<int, int>>;
        // The order of the places sets the order of the lines, and so which of them are among the
        // first fifty.
        for (const auto &[nList, nFirst] : bCard ? Places{{MRD_LIST_BIRTHDATE, 0},
                                                          {MRD_LIST_EXPIRYDATE, 8},
                                                          {MRD_LIST_NATIONALITY, 15},
                                                          {MRD_LIST_OPTIONAL, 18}}
                                                 : Places{{MRD_LIST_NUMBER, 0},
                                                          {MRD_LIST_NATIONALITY, 10},
                                                          {MRD_LIST_BIRTHDATE, 13},
                                                          {MRD_LIST_EXPIRYDATE, 21},
                                                          {MRD_LIST_OPTIONAL, 28}})
            lines = spread(lines, nList, nFirst);
        // A line stays if its last digit fits at least one upper line. For a passport uppers holds
        // one line, which the sum ignores but which lets the test run once.
        std::erase_if(lines, [&](const std::string &s) {
            return std::ranges::none_of(uppers, [&](const std::string &upper) {
                return s.back() ==
                       CheckDigitOf(bCard ? upper.substr(5) + s.substr(0, 7) + s.substr(8, 7) + s.substr(18, 11)
                                          : s.substr(0, 10) + s.substr(13, 7) + s.substr(21, 22));
            });
        });
        // Cut after the filter, so that fifty lines that agree are kept and not fifty tuples
        // tried.
        lines.resize(std::min<std::size_t>(lines.size(), 50));
        EXPECT_EQ(zone.Texts(MRD_LIST_SECONDLINE), lines) << read[0] << " " << read[1];
        nWithSeveral += lines.size() > 1;
    }
    // Guards against a test that passes because hardly any zone had more than one line.
    EXPECT_GT(nWithSeveral, 20);
}

TEST(MRDFields, ABlurredZoneEndsSoon)
{
    // Some 10^14 tuples, of which the first fifty agree, or none at all.
    const std::string blurred = Times(8, "[1234]") + "10GBR" + Times(6, "[1234]") + "0F" + Times(6, "[1234]") + "0" +
                                Times(8, "[1234]") + "<<<<<<1";
    EXPECT_EQ(CheckedZone({NAME, blurred + "0"}).Texts(MRD_LIST_SECONDLINE).size(), 50u);
    // No computed digit equals '?', so a search that went tuple by tuple would have to try them
    // all.
    EXPECT_EQ(CheckedZone({NAME, blurred + "?"}).Texts(MRD_LIST_SECONDLINE).size(), 0u);

    const std::string visa = "[EL]898902C36GBR" + DATES;
    // 2^16 readings still fit into the list.
    EXPECT_EQ(CheckedZone({"V<GBRA", visa + Times(16, "[0O]")}).List[MRD_LIST_OPTIONAL].nCount + 0, 65536);
    // The first has 2^15 * 3 = 98304 readings without a test, the second 4^14 combinations to
    // search.
    for (const Texts &lines :
         {Texts{"V<GBRA", visa + Times(15, "[0O]") + "[0OD]"}, Texts{NAME, visa + Times(14, "[0O12]") + "1<"}}) {
        const CheckedZone zone(lines);
        EXPECT_EQ(zone.nSearched, ERR_LOWMEMORY);
        // The number needs a search because E is its best first letter, and it is lost with the
        // failure. The birth date passes as read and stays.
        EXPECT_EQ(zone.Texts(MRD_LIST_NUMBER), Texts{});
        EXPECT_EQ(zone.Texts(MRD_LIST_BIRTHDATE), Texts{"740812"});
    }
}

TEST(MRDFields, AZoneWithoutAnyReadingLeavesOnlyItsForm)
{
    const CheckedZone zone({"P" + Times(43, "?"), Times(44, "?")});
    EXPECT_EQ(zone.nTransformed, ERR_LOWMEMORY);
    EXPECT_TRUE(zone.nForm == MRD_PASSPORT && !zone.pEntry && !zone.pTextPool);
    // A form needs letter, number of lines and length to fit together.
    EXPECT_FALSE(FormOf('P', 2, 36) || FormOf('K', 3, 30) || FormOf('?', 2, 44) || FormOf('I', 2, 36));
}

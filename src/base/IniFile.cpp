/*
 * Splits the text of an INI file into a table of sections and one of key lines, and sorts both
 * without regard to case so that they can be searched by halving. Each key line carries the number
 * of the section it was read under; this number, not a place in the sorted table, ties the two
 * together. The functions before the class turn a value's text into a number or a text, or into
 * nothing when it holds none.
 */
#include "base/IniFile.h"

#include "platform/Text.h"

#include <algorithm>
#include <climits>

namespace
{
constexpr std::string_view BLANKS = " \t\r";
constexpr std::string_view DIGITS = "0123456789";

std::string_view Trim(std::string_view text)
{
    const std::size_t nStart = text.find_first_not_of(BLANKS);
    // The carriage return counts as a blank, so lines ending in CR LF come out the same as those
    // ending in LF.
    return nStart == text.npos ? "" : text.substr(nStart, text.find_last_not_of(BLANKS) + 1 - nStart);
}

int DigitValue(char c)
{
    // 99 lies above every base used here, so one comparison with the base also rejects characters
    // that are no digits.
    return c >= '0' && c <= '9'   ? c - '0'
           : c >= 'A' && c <= 'F' ? c - 'A' + 10
           : c >= 'a' && c <= 'f' ? c - 'a' + 10
                                  : 99;
}
} // namespace

std::optional<std::int32_t> IniNumber(std::string_view value)
{
    const std::size_t nStart = value.find_first_of(DIGITS);
    if (nStart == value.npos)
        return std::nullopt;
    // Text before the first digit is skipped, but the last sign in it counts: "+-7" gives -7,
    // "-+7" gives 7 and "about -12 px" gives -12.
    const std::size_t nSign = value.substr(0, nStart).find_last_of("+-");
    std::int64_t llNumber = 0;
    // Capped after every digit, so the 64-bit number cannot overflow: "9999999999" gives
    // 2147483647, and with a minus -2147483647. "0x1F" stops at the x and gives 0.
    for (std::size_t i = nStart; i < value.size() && DigitValue(value[i]) < 10; ++i)
        llNumber = std::min<std::int64_t>(llNumber * 10 + DigitValue(value[i]), INT32_MAX);
    return std::int32_t(nSign != value.npos && value[nSign] == '-' ? -llNumber : llNumber);
}

std::optional<std::uint32_t> IniUnsigned(std::string_view value)
{
    // Drops everything before the first digit, a minus included: "-5" gives 5. Without a digit the
    // value becomes empty.
    value.remove_prefix(std::min(value.find_first_of(DIGITS), value.size()));
    const bool bHex = value.size() >= 3 && value[0] == '0' && (value[1] == 'x' || value[1] == 'X');
    if (bHex)
        value.remove_prefix(2);
    const int nBase = bHex ? 16 : 10;
    // "0x1F" gives 31. "0xg" has no digit after its prefix and gives nothing, while a bare "0x" is
    // too short for hexadecimal and gives 0.
    if (value.empty() || DigitValue(value[0]) >= nBase)
        return std::nullopt;
    std::uint32_t unNumber = 0;
    // Too large a number is not capped but wraps at 32 bits: "4294967297" gives 1.
    for (std::size_t i = 0; i < value.size() && DigitValue(value[i]) < nBase; ++i)
        unNumber = unNumber * nBase + DigitValue(value[i]);
    return unNumber;
}

std::optional<std::string_view> IniText(std::string_view value)
{
    return value.empty() ? std::nullopt : std::optional(value);
}

IniFile::IniFile(std::string text) : m_text(std::move(text))
{
    // The last line may lack its newline; both minimums then keep the cut within the text.
    for (std::string_view rest = m_text; !rest.empty();) {
        const std::size_t nLength = std::min(rest.find('\n'), rest.size());
        ReadLine(rest.substr(0, nLength));
        rest.remove_prefix(std::min(nLength + 1, rest.size()));
    }
    // Stable, so that sections of the same name stay in file order and the first of them is found.
    std::stable_sort(m_sections.begin(), m_sections.end(), [](const Section &first, const Section &second) {
        return platform::CompareNoCase(first.name, second.name) < 0;
    });
    std::stable_sort(m_lines.begin(), m_lines.end(), [](const Line &first, const Line &second) {
        return platform::CompareNoCase(first.key, second.key) < 0;
    });
}

bool IniFile::HasKey(std::optional<std::string_view> section, std::string_view key) const
{
    // Accepts an empty value too, unlike IniText.
    const auto any = [](std::string_view value) { return std::optional(value); };
    return Find<std::string_view>(section, key, any).has_value();
}

void IniFile::ReadLine(std::string_view line)
{
    // A zero byte ends the line; what follows it is ignored.
    line = Trim(line.substr(0, line.find('\0')));
    if (line.empty() || line.front() == ';')
        return;
    // A section takes the count so far as its number, the first one 0, and a key line the number
    // of the latest section, or -1 before any. "[]" is too short to be a section. Blanks around
    // the equals sign stay with key and value.
    if (line.size() >= 3 && line.front() == '[' && line.back() == ']')
        m_sections.push_back({line.substr(1, line.size() - 2), int(m_sections.size())});
    else if (const std::size_t nEqual = line.find('='); nEqual != line.npos)
        m_lines.push_back({line.substr(0, nEqual), line.substr(nEqual + 1), int(m_sections.size()) - 1});
}

// Works only on the sorted table. Gives the section's number in the file, or -1 when there is
// none, the same number that key lines before the first section carry.
int IniFile::FindSection(std::string_view section) const
{
    const auto found = std::partition_point(m_sections.begin(), m_sections.end(), [&](const Section &other) {
        return platform::CompareNoCase(other.name, section) < 0;
    });
    const bool bFound = found != m_sections.end() && platform::CompareNoCase(found->name, section) == 0;
    return bFound ? found->nSection : -1;
}

// The place of the first line whose key is not below the given one, which may be another key or
// the end of the table. Lines with the same key follow one another from there, in file order.
std::size_t IniFile::FirstLine(std::string_view key) const
{
    const auto first = std::partition_point(
        m_lines.begin(), m_lines.end(), [&](const Line &line) { return platform::CompareNoCase(line.key, key) < 0; });
    return std::size_t(first - m_lines.begin());
}

// Tells whether a line still belongs to the run of equal keys that FirstLine points to.
bool IniFile::IsFor(const Line &line, std::string_view key)
{
    return platform::CompareNoCase(line.key, key) == 0;
}

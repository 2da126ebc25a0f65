// The text of a settings file, taken apart once and then only read, so that many threads can look up its keys.
//
// Blanks are space, tab and carriage return. A line that begins with ";" is a comment, "[name]" begins a section, and
// "key=value" is a key: no blank may stand before the "=", and those behind it belong to the value. The first section
// of a name counts. Names match whatever the case of their letters.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a value means; nothing when it does not fit.
std::optional<std::int32_t> IniNumber(std::string_view value);    // decimal, whatever stands round it
std::optional<std::uint32_t> IniUnsigned(std::string_view value); // decimal, or hexadecimal behind 0x
std::optional<std::string_view> IniText(std::string_view value);  // not empty

class IniFile
{
  public:
    explicit IniFile(std::string text);
    IniFile(const IniFile &) = delete; // the names point into the text

    bool IsEmpty() const { return m_text.empty(); }
    bool HasSection(std::string_view section) const { return FindSection(section) >= 0; }
    bool HasKey(std::optional<std::string_view> section, std::string_view key) const;

    // The first value of a key that pfnRead can read. Without a section the whole file is searched.
    template <class T>
    std::optional<T> Find(std::optional<std::string_view> section, std::string_view key,
                          std::optional<T> (*pfnRead)(std::string_view)) const
    {
        const int nSection = section ? FindSection(*section) : 0;
        if (nSection < 0)
            return std::nullopt;
        for (std::size_t i = FirstLine(key); i < m_lines.size() && IsFor(m_lines[i], key); ++i)
            if (!section || m_lines[i].nSection == nSection)
                if (const std::optional<T> value = pfnRead(m_lines[i].value))
                    return value;
        return std::nullopt;
    }

  private:
    struct Section {
        std::string_view name;
        int nSection; // counted through the file
    };
    struct Line {
        std::string_view key, value;
        int nSection; // -1 above the first
    };

    void ReadLine(std::string_view line);
    int FindSection(std::string_view section) const;
    std::size_t FirstLine(std::string_view key) const;
    static bool IsFor(const Line &line, std::string_view key);

    std::string m_text;
    std::vector<Section> m_sections; // both by name, and those of one name in the order of the file
    std::vector<Line> m_lines;
};

// What has been read of a zone: the candidates at each position, and the readings of each field that pass its test.
#pragma once

#include "mrz/fields/MRDForms.h"
#include "mrz/MRDRecords.h"

namespace mrz
{
struct MRDCharCandidates {
    char chChar = UNREAD; // the best
    bool bSure = false;
    int nCount = 1;
    char achCandidates[VOTERS + 1] = {UNREAD}; // in the order of their first votes, then a twin

    std::span<const char> Candidates() const { return {achCandidates, std::size_t(nCount)}; }
};

using Positions = std::span<const MRDCharCandidates>;

// Texts of one length, without anything between them.
struct Readings {
    int nLength = 1;
    List<char> characters;

    int Count() const { return characters.Count() / nLength; }
    std::string_view operator[](int i) const { return {&characters[i * nLength], std::size_t(nLength)}; }
    [[nodiscard]] bool Add(const char *pText) { return characters.Append({pText, std::size_t(nLength)}); }
};

struct MRDFieldResult {
    bool bConfirmed = false; // its best characters pass, and are its one reading
    Readings readings;
};

struct MRDWorkRecord {
    const Form &form;
    MRDCharCandidates positions[MOST_LINES][LONGEST_LINE] = {};
    MRDFieldResult results[MOST_FIELDS] = {}; // as the fields of the form

    Positions PositionsOf(const Field &field) const
    {
        return {&positions[field.nLine][field.nFirst], std::size_t(field.nLength)};
    }
    const MRDCharCandidates &CheckDigitOf(const Field &field) const
    {
        return positions[field.nLine][field.nFirst + field.nLength];
    }
    MRDFieldResult &ResultOf(const Field &field) { return results[&field - form.fields.data()]; }
    const MRDFieldResult &ResultOf(const Field &field) const { return results[&field - form.fields.data()]; }
};
} // namespace mrz

// The four forms of ICAO 9303 that the reader knows, field by field.
#pragma once

#include "mrz/network/MRDDatabase.h"

namespace mrz
{
// What makes a reading of a field believable.
enum class Test {
    COUNTRY,
    DIGIT,           // the check digit behind the field; other readings are tried only when that digit is sure
    ANY_DIGIT,       // the same, and they are tried with whatever digit was read
    DIGIT_OR_FILLER, // as DIGIT, and a digit that nobody recognises may be a filler
    SEX,
    NONE,      // every reading counts
    NAME,      // and those of each part between fillers by themselves
    COMPOSITE, // a whole line, by the check digit at its end
};

struct Field {
    std::uint32_t unCode; // of its entries in the result
    int nList;            // MRD_LIST_..., -1 for a name
    int nLine, nFirst, nLength;
    Group group;
    Test test;

    constexpr bool HasCheckDigit() const
    {
        return test == Test::DIGIT || test == Test::ANY_DIGIT || test == Test::DIGIT_OR_FILLER;
    }
};

struct Stretch {
    int nLine, nFirst, nLength;
};

constexpr int MOST_FIELDS = 10;

// What the log calls a kind of document and its three steps.
struct FormNames {
    char chType;
    const char *szRead, *szCheck, *szSearch;
};

// The first letter of a zone tells its kind; how many lines it has, and how long, then tells the form.
enum class DocKind { NONE, PASSPORT, VISA, CARD };
DocKind MRDDetectDocKind(char chFirstLetter);

struct Form {
    std::uint32_t unCode;
    DocKind kind;
    int nLines, nLength;
    std::span<const Field> fields;      // in the order of the result
    std::span<const Stretch> composite; // what the composite check digit covers, in the order of its weights
    FormNames names;
};

// Null for a zone of another kind.
const Form *FormOf(char chFirstLetter, int nLines, int nLength);
// The one with such lines and a composite check digit, or null.
const Form *FormWithComposite(int nLines, int nLength);
} // namespace mrz

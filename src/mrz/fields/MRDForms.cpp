/*
 * Lays down where each field of a form stands, which characters it is read with and how it is
 * tested, and picks the form that fits a zone. FormOf needs the kind, told by the first letter,
 * and both dimensions to match; FormWithComposite goes by the dimensions alone. Reading, checking
 * and the composite search all walk these tables, so a changed position affects all three. The
 * pointers handed out lead into a constant table and stay valid throughout.
 */
#include "mrz/fields/MRDForms.h"

namespace mrz
{
namespace
{
using enum Test;

// clang-format off
constexpr Field PASSPORT[] = {
    {101, MRD_LIST_ISSUINGSTATE, 0,  2,  3, MRD_MODE_ALPHA, COUNTRY},
    {102, -1,                    0,  5, 39, MRD_MODE_ALPHA, NAME},
    {103, MRD_LIST_NUMBER,       1,  0,  9, MRD_MODE_ALNUM, DIGIT},
    {104, MRD_LIST_NATIONALITY,  1, 10,  3, MRD_MODE_ALPHA, COUNTRY},
    {105, MRD_LIST_BIRTHDATE,    1, 13,  6, MRD_MODE_DIGIT, DIGIT},
    {106, MRD_LIST_SEX,          1, 20,  1, MRD_MODE_ALPHA, SEX},
    {107, MRD_LIST_EXPIRYDATE,   1, 21,  6, MRD_MODE_DIGIT, DIGIT},
    {108, MRD_LIST_OPTIONAL,     1, 28, 14, MRD_MODE_ALNUM, DIGIT_OR_FILLER},
    {109, MRD_LIST_SECONDLINE,   1,  0, 44, MRD_MODE_DIGIT, COMPOSITE},
};

// Only the name and the optional data grow with the line: 39 and 16 characters at 44, 31 and 8 at
// 36.
template <int LENGTH> constexpr Field VISA[] = {
    {201, MRD_LIST_ISSUINGSTATE, 0,  2,           3, MRD_MODE_ALPHA, COUNTRY},
    {202, -1,                    0,  5, LENGTH -  5, MRD_MODE_ALPHA, NAME},
    {203, MRD_LIST_NUMBER,       1,  0,           9, MRD_MODE_ALNUM, DIGIT},
    {204, MRD_LIST_NATIONALITY,  1, 10,           3, MRD_MODE_ALPHA, COUNTRY},
    {205, MRD_LIST_BIRTHDATE,    1, 13,           6, MRD_MODE_DIGIT, DIGIT},
    {206, MRD_LIST_SEX,          1, 20,           1, MRD_MODE_ALPHA, SEX},
    {207, MRD_LIST_EXPIRYDATE,   1, 21,           6, MRD_MODE_DIGIT, DIGIT},
    {208, MRD_LIST_OPTIONAL,     1, 28, LENGTH - 28, MRD_MODE_ALNUM, NONE},
};

// A check digit stands right behind its field and has no entry of its own: the number fills 5 to
// 13, its digit is at 14, and the next field starts at 15.
constexpr Field CARD[] = {
    {301, MRD_LIST_ISSUINGSTATE, 0,  2,  3, MRD_MODE_ALPHA, COUNTRY},
    {302, MRD_LIST_CARDNUMBER,   0,  5,  9, MRD_MODE_ALNUM, ANY_DIGIT},
    {303, MRD_LIST_CARDOPTIONAL, 0, 15, 15, MRD_MODE_ALNUM, NONE},
    {304, MRD_LIST_BIRTHDATE,    1,  0,  6, MRD_MODE_DIGIT, DIGIT},
    {305, MRD_LIST_SEX,          1,  7,  1, MRD_MODE_ALPHA, SEX},
    {306, MRD_LIST_EXPIRYDATE,   1,  8,  6, MRD_MODE_DIGIT, DIGIT},
    {307, MRD_LIST_NATIONALITY,  1, 15,  3, MRD_MODE_ALPHA, COUNTRY},
    {308, MRD_LIST_OPTIONAL,     1, 18, 11, MRD_MODE_ALNUM, NONE},
    {309, MRD_LIST_SECONDLINE,   1,  0, 30, MRD_MODE_DIGIT, COMPOSITE},
    {310, -1,                    2,  0, 30, MRD_MODE_ALPHA, NAME},
};
// clang-format on

constexpr Stretch PASSPORT_COMPOSITE[] = {{1, 0, 10}, {1, 13, 7}, {1, 21, 22}};
// Sex and nationality are left out, the check digits are not. The weights run on, so the birth
// date, after 25 characters, starts with 3 here but with 7 under its own digit.
constexpr Stretch CARD_COMPOSITE[] = {{0, 5, 25}, {1, 0, 7}, {1, 8, 7}, {1, 18, 11}};

// For the log. Two steps of a card have one name.
constexpr FormNames PASSPORT_NAMES = {'P', "PRD", "PRF", "PRSF"}, VISA_NAMES = {'V', "VRD", "VRF", "VRSF"},
                    CARD_NAMES = {'C', "IDCRD", "IDCRSF", "IDCRSF"};

// Passport and longer visa have the same dimensions, so only the kind separates them.
constexpr Form FORMS[] = {
    {MRD_PASSPORT, DocKind::PASSPORT, 2, 44, PASSPORT, PASSPORT_COMPOSITE, PASSPORT_NAMES},
    {MRD_VISA_44, DocKind::VISA, 2, 44, VISA<44>, {}, VISA_NAMES},
    {MRD_VISA_36, DocKind::VISA, 2, 36, VISA<36>, {}, VISA_NAMES},
    {MRD_IDCARD, DocKind::CARD, 3, 30, CARD, CARD_COMPOSITE, CARD_NAMES},
};
} // namespace

// No form has the kind NONE, so any other letter, an unread one included, makes FormOf return
// null.
DocKind MRDDetectDocKind(char chFirstLetter)
{
    switch (chFirstLetter) {
    case 'P':
        return DocKind::PASSPORT;
    case 'V':
        return DocKind::VISA;
    case 'A':
    case 'C':
    case 'I':
        return DocKind::CARD;
    default:
        return DocKind::NONE;
    }
}

const Form *FormOf(char chFirstLetter, int nLines, int nLength)
{
    const DocKind kind = MRDDetectDocKind(chFirstLetter);
    for (const Form &form : FORMS)
        if (form.kind == kind && form.nLines == nLines && form.nLength == nLength)
            return &form;
    return nullptr;
}

// Finds the passport for 2 lines of 44 and the card for 3 of 30. For 2 of 36 it is null, as that
// visa has no composite digit to prove it.
const Form *FormWithComposite(int nLines, int nLength)
{
    for (const Form &form : FORMS)
        if (!form.composite.empty() && form.nLines == nLines && form.nLength == nLength)
            return &form;
    return nullptr;
}
} // namespace mrz

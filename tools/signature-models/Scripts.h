// What the models are drawn from, and what they are tried on.
#pragma once

#include "analysis/orientation/signatures/SignatureModels.h"

#include <numeric>
#include <string>
#include <vector>

using namespace orientation;

// Scripts() fills the members by position, so their order here must match each of its records.
// Within a record no file is in both font lists, so trials with otherFonts show how the models
// fare on type they were not drawn from.
struct Script {
    const char *szTable; // null for one that has no models, and only must not be mistaken
    int nModels;
    int nTrialBlocks;
    std::u32string common; // the models are among these
    std::u32string all;
    std::vector<std::string> modelFonts;
    std::vector<std::string> otherFonts; // for the trials only
};

// Both ends are included: Range('0', '9') gives ten characters. The first must not be above the
// last, as the subtraction is unsigned and would wrap to a huge length.
inline std::u32string Range(char32_t cFirst, char32_t cLast)
{
    // Parentheses pick the constructor that takes a count and a fill character; braces would make
    // a list of two characters.
    std::u32string characters(cLast - cFirst + 1, 0);
    std::iota(characters.begin(), characters.end(), cFirst);
    return characters;
}

// The first are the sets of models, in their order.
inline std::vector<Script> Scripts()
{
    // These are std::string and not plain literals, so that + can join them to file names below.
    // The paths have no root, as Font puts /usr/share/fonts/ before the name it gets.
    const std::string noto = "opentype/noto/Noto", liberation = "truetype/liberation/Liberation";
    const std::string dejavu = "truetype/dejavu/DejaVu", urw = "opentype/urw-base35/", nanum = "truetype/nanum/Nanum";
    // Font opens face 0, so of a .ttc collection only the first face is drawn.
    const std::string notoSans = noto + "SansCJK-Regular.ttc", notoSerif = noto + "SerifCJK-Regular.ttc";
    const std::string notoBold = noto + "SansCJK-Bold.ttc", zenHei = "truetype/wqy/wqy-zenhei.ttc";
    const std::string gothic = "opentype/ipaexfont-gothic/ipaexg.ttf", mincho = "opentype/ipaexfont-mincho/ipaexm.ttf";

    const std::vector<std::string> latinFonts = {liberation + "Sans-Regular.ttf",
                                                 liberation + "Sans-Bold.ttf",
                                                 liberation + "Serif-Regular.ttf",
                                                 liberation + "Serif-Bold.ttf",
                                                 liberation + "Mono-Regular.ttf",
                                                 dejavu + "Sans.ttf",
                                                 dejavu + "Serif.ttf",
                                                 urw + "NimbusMonoPS-Bold.otf",
                                                 urw + "C059-Roman.otf"};
    const std::vector<std::string> otherLatinFonts = {liberation + "Serif-Italic.ttf",
                                                      liberation + "Sans-Italic.ttf",
                                                      liberation + "SansNarrow-Regular.ttf",
                                                      dejavu + "SansMono.ttf",
                                                      dejavu + "Sans-Bold.ttf",
                                                      urw + "NimbusMonoPS-Regular.otf",
                                                      urw + "C059-Italic.otf",
                                                      urw + "URWBookman-LightItalic.otf",
                                                      dejavu + "Serif-Italic.ttf",
                                                      liberation + "Serif-BoldItalic.ttf"};

    // The last line adds mostly traditional forms, such as 國 beside the 国 of the first line, so
    // that one set covers both ways of writing.
    const std::u32string chinese =
        U"的是不了在人有我他这个们中来上大为和国地到以说时要就出会可也你对生能而子那得于着下自之年过发后作里用道行所"
        U"然家种事成方多经么去法学如都同现当没动面起看定天分还进好小部其些主样理心她本前开但因只从想实日军者意无力它"
        U"与长把机民第公此已工使情明性知全三又关点正业外将两高间由问很最重并物手应战向头文体政美相见被利什等产或新己"
        U"制身果加西月话合回特代内信表化老给世位次度门任常先海通教儿原东声提立及比员解水名真论处走义各入几平打女四电"
        U"這個們來為國說時會對於過發後裡經學現當動還進樣開從實軍無與長機關點業將兩間問應頭體見產話門東電司號金額務";
    const std::u32string kana = U"あいうえおかがきくけこさしすせそただちつってでとなにぬねのはひふへほまみむめもやゆよ"
                                U"らりるれろわをんアイウオカキクケサシスセタチツテトナネハフホマムメモヤラリルレワン";
    const std::u32string korean =
        U"이다는의에을하고가한지로기서사은를리자도어대시인들수그나아일적정부있해것라전게보상주스으만과구제장국여소내니"
        U"성요우면원동마위공화무조관문되계경학연신업생비회했없할개방실모세러와유미거오중치용저선간발물때말통야트년분결";
    // The two parts of latin leave out 0x7F to 0xA0, and with them the control characters and the
    // no-break space, which have no ink; starting at '!' leaves out the space.
    const std::u32string letters = Range('A', 'Z') + Range('a', 'z'), latin = Range('!', '~') + Range(0xA1, 0x17F);
    // Greek, Cyrillic, Hebrew and Arabic letters. A range may hold code points without a
    // character, such as 0x3A2; Font::Draw returns null for what a font lacks, and Press prints
    // nothing there.
    const std::u32string others = Range(0x391, 0x3C9) + Range(0x410, 0x44F) + Range(0x5D0, 0x5EA) + Range(0x621, 0x64A);

    // Each call builds all strings and lists anew, among them 20902 characters for CHINESE, so
    // keep the result instead of calling again. A character repeated in a string weighs more when
    // picked by index: LATIN's common has 67 entries, four of them 'a' and one 'b'. The digits are
    // also in LATIN's full range. The record without a table has no model fonts, so only its
    // otherFonts can draw it.
    return {
        {"CHINESE",
         261,
         900,
         chinese,
         Range(0x4E00, 0x9FA5),
         {notoSans, notoSerif, zenHei, "truetype/arphic/uming.ttc"},
         {notoBold, gothic, mincho}},
        {"KANA", 114, 300, kana, Range(0x3001, 0x30FF), {notoSans, notoSerif, gothic, mincho}, {notoBold}},
        {"KOREAN",
         153,
         480,
         korean,
         Range(0xAC00, 0xD7A3),
         {notoSans, notoSerif, nanum + "Gothic.ttf", nanum + "Myeongjo.ttf"},
         {notoBold, zenHei}},
        {"LATIN", 181, 1500, letters + U"aaaeeefhkrrttty", latin, latinFonts, otherLatinFonts},
        {"DIGITS", 29, 180, U"2345", Range('0', '9'), latinFonts, otherLatinFonts},
        {nullptr,
         0,
         200,
         others,
         others + Range(0x2190, 0x21FF) + Range(0x25A0, 0x25FF),
         {},
         {dejavu + "Sans.ttf", dejavu + "Serif.ttf", liberation + "Sans-Regular.ttf",
          liberation + "Serif-Regular.ttf"}},
    };
}

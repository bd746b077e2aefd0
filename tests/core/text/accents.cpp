/*
 * Checks SeparateAccents against Python's Unicode data and against several spellings of one word.
 */
#include "core/text/accents.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

#include <sstream>

TEST(Accents, AreSeparatedFromAllLetters)
{
    const ScratchFolder folder;
    // Python prints each composed letter or mark below the surrogates beside its canonical
    // decomposition. Both must give the same result.
    std::istringstream lines(folder.Run(R"(/usr/bin/python3 -c '
import sys, unicodedata
for letter in map(chr, range(0x20, 0xD800)):
    composed, separated = (unicodedata.normalize(form, letter) for form in ("NFC", "NFD"))
    if composed == letter != separated and unicodedata.category(letter)[0] in "LM":
        sys.stdout.buffer.write((letter + " " + separated + "\n").encode())')"));
    int count = 0;
    for (std::string letter, separated; lines >> letter >> separated; ++count)
        EXPECT_EQ(SeparateAccents(XStr::FromUTF8(letter)), SeparateAccents(XStr::FromUTF8(separated)))
            << letter;
    // Fails if the script printed little or nothing, when the loop would have compared nothing.
    // Hangul syllables alone make up 11172 of the pairs.
    EXPECT_GT(count, 12000);
}

TEST(Accents, HaveTheSameOrderInAllSpellings)
{
    for (const wchar_t *spelling :
         {L"Vi\u1EC7t", L"Vi\u00EA\u0323t", L"Vi\u1EB9\u0302t", L"Vie\u0302\u0323t"})
        EXPECT_EQ(SeparateAccents(spelling), L"Vie\u0302\u0323t");
    EXPECT_NE(SeparateAccents(L"Bj\u00F6rn"), SeparateAccents(L"Bj\u00F3rn"));
}

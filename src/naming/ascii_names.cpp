/*
 * Folds a name to ASCII in three steps: combining marks are stripped, letters from a table are
 * swapped for a similar ASCII letter, and FoldToAscii deals with what is left. The table maps one
 * character to exactly one other, so the middle step never changes the length of the name.
 */
#include "naming/ascii_names.h"

#include <algorithm>

namespace
{

struct Transliteration {
    wchar_t Letter;
    std::wstring_view Replaced;   // the letters that it replaces
};
// clang-format off
constexpr Transliteration Transliterations[] = {
    {L'A', L"ÁĂẮẶẰẲẴǍÂẤẬẦẨẪÄẠÀẢĀĄÅǺÃÆǼ"},
    {L'B', L"ḄƁʚɞ"},
    {L'C', L"ĆČÇĈĊƆʗ"},
    {L'D', L"ĎḒḌƊḎǲǅĐÐǱǄ"},
    {L'E', L"ÉĔĚÊẾỆỀỂỄËĖẸÈẺĒĘẼƐƏ"},
    {L'F', L"Ƒ"},
    {L'G', L"ǴĞǦĢĜĠḠʛ"},
    {L'H', L"ḪĤḤĦ"},
    {L'I', L"ÍĬǏÎÏİỊÌỈĪĮĨĲ"},
    {L'J', L"Ĵ"},
    {L'K', L"ĶḲƘḴ"},
    {L'L', L"ĹȽĽĻḼḶḸḺĿǈŁǇ"},
    {L'M', L"ḾṀṂ"},
    {L'N', L"ŃŇŅṊṄṆǸƝṈǋÑǊ"},
    {L'O', L"ÓŎǑÔỐỘỒỔỖÖỌŐÒỎƠỚỢỜỞỠŌƟǪØǾÕŒɶ"},
    {L'P', L"Þ"},
    {L'R', L"ŔŘŖṘṚṜṞʁ"},
    {L'S', L"ŚŠŞŜȘṠṢẞ"},
    {L'T', L"ŤŢṰȚṬṮŦ"},
    {L'U', L"ÚŬǓÛÜǗǙǛǕỤŰÙỦƯỨỰỪỬỮŪŲŮŨ"},
    {L'W', L"ẂŴẄẀʬ"},
    {L'Y', L"ÝŶŸẎỴỲƳỶȲỸ"},
    {L'Z', L"ŹŽŻẒẔƵ"},
    {L'a', L"áăắặằẳẵǎâấậầẩẫäạàảāąåǻãǽɑɐɒ"},
    {L'b', L"ḅɓß"},
    {L'c', L"ćčçĉɕċ"},
    {L'd', L"ďḓḍɗḏđɖʤǳʣʥǆð"},
    {L'e', L"éĕěêếệềểễëėẹèẻēęẽʒǯʓɘɜɝəɚ"},
    {L'f', L"ƒſʩﬁﬂʃʆʅɟʄ"},
    {L'g', L"ǵğǧģĝġɠḡɡɣ"},
    {L'h', L"ḫĥḥɦẖħɧɥʮʯ"},
    {L'i', L"íĭǐîïịìỉīįɨĩɩıĳ"},
    {L'j', L"ǰĵʝȷ"},
    {L'k', L"ķḳƙḵĸʞ"},
    {L'l', L"ĺƚɬľļḽḷḹḻŀɫɭłƛɮǉʪʫ"},
    {L'm', L"ḿṁṃɱɯɰ"},
    {L'n', L"ŉńňņṋṅṇǹɲṉɳñǌŋŊ"},
    {L'o', L"óŏǒôốộồổỗöọőòỏơớợờởỡōǫøǿõɛɔɵʘœ"},
    {L'p', L"ɸþ"},
    {L'q', L"ʠ"},
    {L'r', L"ŕřŗṙṛṝɾṟɼɽɿɹɻɺ"},
    {L's', L"śšşŝșṡṣʂ"},
    {L't', L"ťţṱțẗṭṯʈŧʨʧʦʇ"},
    {L'u', L"ʉúŭǔûüǘǚǜǖụűùủưứựừửữūųůũʊ"},
    {L'v', L"ʋʌ"},
    {L'w', L"ẃŵẅẁʍ"},
    {L'y', L"ýŷÿẏỵỳƴỷȳỹʎ"},
    {L'z', L"źžʑżẓẕʐƶ"},
    {L'_', L"ǂʭʔʡʖǁʕǃʢ"},
};
// clang-format on

wchar_t Transliterate(wchar_t c)
{
    // Searches the entries in order, and the first that lists the character wins: "ö" is found in
    // the row of "o".
    const auto *const found = std::ranges::find_if(Transliterations, [c](const Transliteration &entry) {
        return entry.Replaced.find(c) != entry.Replaced.npos;
    });
    // Characters without an entry, including plain ASCII letters, pass through unchanged.
    return found == std::end(Transliterations) ? c : found->Letter;
}

}   // namespace

XStr FoldToAnsiFileName(std::wstring_view name)
{
    // Must come before the table, which knows only single characters: an "o" followed by a
    // separate combining mark would keep that mark.
    std::wstring folded = StripCombiningMarks(name).Text();
    std::ranges::transform(folded, folded.begin(), Transliterate);
    return FoldToAscii(folded);
}

#include "tags/artist_names.h"

#include "core/text/string_list.h"

#include <algorithm>

// clang-format off
static constexpr std::wstring_view SlashArtistNames[] = {
    L"+/-", L"1/2 Japanese", L"2/3 Goat", L"20/20", L"24/7", L"24/7 Spyz", L"5/8erl in Ehr'n", L"A/T/O/S",
    L"AB/CD", L"AC/DC", L"AC/DShe", L"AM/FM", L"Au/Ra", L"BC/DC", L"Body/Head", L"Burger/Ink",
    L"C/A/T", L"Cheer/Accident", L"DD/MM/YYYY", L"De/Vision", L"DJ /rupture", L"Either/Or",
    L"Either/Orchestra", L"F/i", L"Friend/Enemy", L"GZA/Genius", L"Hail/Snail", L"K/DA", L"L/O/N/G",
    L"Love/Hate", L"M/A/R/R/S", L"Man/Miracle", L"Me/Not/You", L"Mono/Poly", L"N/A", L"Nurse/Soldier",
    L"Oh/Ex/Oh", L"On/Off", L"Pan/Tone", L"Phantom/Ghost", L"Rocket/Freudental", L"S/Mileage", L"s/s/s",
    L"Tape/Off", L"USA/Mexico", L"V/Vm", L"White/Light", L"Yarn/Wire", L"Yes/No",
};
// clang-format on

static XStr WithoutBlanks(XStr text)
{
    text.Replace(L" ", L"");
    return text;
}

bool IsArtistNameWithSlash(std::wstring_view name)
{
    if (name.find(L'/') == name.npos)
        return false;
    const XStr wanted = WithoutBlanks(name);
    return std::ranges::any_of(SlashArtistNames, [&wanted](std::wstring_view artist) {
        return WStrEqualNoCase(WithoutBlanks(artist), wanted);
    });
}

void RestoreSlashNames(XStr &value)
{
    constexpr size_t maxParts = 5;   // parts of one name
    const XStrList values(value, L"\r");
    XStrList names;
    for (size_t i = 0; i < values.Count(); i++) {
        XStr joined = values[i], name = joined;
        const size_t end = std::min(values.Count(), i + maxParts);
        for (size_t next = i + 1; next < end; next++) {
            joined += L"/" + values[next];
            if (IsArtistNameWithSlash(joined)) {
                name = joined;
                i = next;
            }
        }
        names.Add(name);
    }
    value = names.Join(L"\r");
}

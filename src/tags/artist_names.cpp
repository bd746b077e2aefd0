/*
 * Recognises artist names that contain a slash by means of a fixed list, and repairs lists of
 * artists in which such names were split. RestoreSlashNames joins neighbouring values with slashes
 * again and asks IsArtistNameWithSlash whether the result is a known name. A name that isn't in
 * the list remains split.
 */
#include "tags/artist_names.h"

#include "core/text/string_list.h"

#include <algorithm>

// clang-format off
static constexpr std::wstring_view SlashArtistNames[] = {
    L"+/-", L"+/- {Plus/Minus}", L"1/2 Japanese", L"2/3 Goat", L"20/20", L"22/7", L"24/7", L"24/7 Spyz",
    L"3/3", L"5/8erl in Ehr'n", L"A/JUS/TED", L"A/lpaca", L"A/T/O/S", L"AB/CD", L"AC/DC", L"AC/DShe",
    L"Allen/Lande", L"Allen/Olzon", L"AM/FM", L"Anderson/Stolt", L"Au/Ra", L"BC/DC", L"Body/Head",
    L"Bremer/McCoy", L"Brötzmann/Van Hove/Bennink", L"Burger/Ink", L"C/A/T", L"Capp/Pierce Juggernaut",
    L"Cheer/Accident", L"Clark Terry/Bob Brookmeyer Quintet", L"Clarke/Boland Big Band",
    L"Clifford Brown/Max Roach Quintet", L"Coverdale/Page", L"DD/MM/YYYY", L"De/Vision", L"DJ /rupture",
    L"Donald Byrd/Pepper Adams Quintet", L"Either/Or", L"Either/Orchestra", L"Eno/Cale", L"F/i",
    L"Friend/Enemy", L"Gambale/Hamm/Smith", L"Garcia/Grisman", L"Gilbert/Hampson/Kendall", L"GZA/Genius",
    L"Hail/Snail", L"Hughes/Thrall", L"In/Humanity", L"Istomin/Stern/Rose Trio",
    L"J.J. Johnson/Kai Winding Quintet", L"Jansen/Barbieri", L"K/DA", L"Kalichstein/Laredo/Robinson Trio",
    L"Kenny Clarke/Francy Boland Big Band", L"Kiske/Somerville", L"L/O/N/G", L"Lione/Conti", L"LOONA 1/3",
    L"LOONA/yyxy", L"Love/Hate", L"Lynch/Pilson", L"M/A/R/R/S", L"Man/Miracle", L"McAuley/Schenker Group",
    L"Me/Not/You", L"Moebius/Plank/Neumeier", L"Mono/Poly", L"N/A", L"No/Más", L"North/South Consonance",
    L"Nurse/Soldier", L"Oh/Ex/Oh", L"On/Off", L"Page/Plant", L"Pan/Tone", L"Parker/Guy/Lytton",
    L"Phantom/Ghost", L"Plus/Minus", L"R/S", L"Rocket/Freudental", L"Russell/Guns", L"S/Mileage", L"s/s/s",
    L"She/Her/Hers", L"Smith/Kotzen", L"Sylvian/Fripp", L"Sylvian/Sakamoto", L"Tape/Off",
    L"Thad Jones/Mel Lewis Orchestra", L"The Clarke/Duke Project", L"The Souther/Hillman/Furay Band",
    L"The Stills/Young Band", L"The Thad Jones/Mel Lewis Orchestra", L"The/Das", L"Tin/Bag",
    L"Toshiko Akiyoshi/Lew Tabackin Big Band", L"TR/ST", L"USA/Mexico", L"V/Vm", L"Wetton/Downes",
    L"Wetton/Manzanera", L"White/Light", L"Wyatt/Atzmon/Stephen", L"Yarn/Wire", L"Yes/No",
};
// clang-format on

static XStr WithoutBlanks(XStr text)
{
    // Applied to both sides of the comparison, so that "DJ/rupture" finds the entry "DJ /rupture".
    text.Replace(L" ", L"");
    return text;
}

bool IsArtistNameWithSlash(std::wstring_view name)
{
    // Each entry of the list has a slash, so other names need no search.
    if (name.find(L'/') == name.npos)
        return false;
    const XStr wanted = WithoutBlanks(name);
    return std::ranges::any_of(SlashArtistNames, [&wanted](std::wstring_view artist) {
        return WStrEqualNoCase(WithoutBlanks(artist), wanted);
    });
}

void RestoreSlashNames(XStr &value)
{
    // The longest entry, "M/A/R/R/S", has 5 parts. A longer one in the list would need a higher
    // limit here.
    constexpr size_t maxParts = 5;   // parts of one name
    const XStrList values(value, L"\r");
    XStrList names;
    // From "AC\rDC\rQueen", the first round makes "AC/DC" and moves i to "DC", so the next round
    // starts at "Queen" and the result is "AC/DC\rQueen".
    for (size_t i = 0; i < values.Count(); i++) {
        XStr joined = values[i], name = joined;
        // Computed before the inner loop, because that loop changes i.
        const size_t end = std::min(values.Count(), i + maxParts);
        for (size_t next = i + 1; next < end; next++) {
            joined += L"/" + values[next];
            // The search goes on after a match, so the longest known name wins. The spelling
            // remains that of the value, not that of the list.
            if (IsArtistNameWithSlash(joined)) {
                name = joined;
                i = next;
            }
        }
        names.Add(name);
    }
    value = names.Join(L"\r");
}

/*
 * Translates between genre numbers and names. The position of a name in the main table is its
 * number, so entries must not be reordered or removed; the assertion notices a changed count, but
 * not a changed order. The second table is used only on the way from name to number. A name that
 * is converted to its number and back therefore gets the spelling of the main table.
 */
#include "tags/genres.h"

#include "core/text/text.h"

#include <iterator>

// clang-format off
static constexpr std::wstring_view Genres[] = {
    L"Blues", L"Classic Rock", L"Country", L"Dance", L"Disco", L"Funk", L"Grunge", L"Hip-Hop", L"Jazz",
    L"Metal", L"New Age", L"Oldies", L"Other", L"Pop", L"R&B", L"Rap", L"Reggae", L"Rock", L"Techno",
    L"Industrial", L"Alternative", L"Ska", L"Death Metal", L"Pranks", L"Soundtrack", L"Euro-Techno",
    L"Ambient", L"Trip-Hop", L"Vocal", L"Jazz+Funk", L"Fusion", L"Trance", L"Classical", L"Instrumental",
    L"Acid", L"House", L"Game", L"Sound Clip", L"Gospel", L"Noise", L"Alternative Rock", L"Bass", L"Soul",
    L"Punk", L"Space", L"Meditative", L"Instrumental Pop", L"Instrumental Rock", L"Ethnic", L"Gothic",
    L"Darkwave", L"Techno-Industrial", L"Electronic", L"Pop-Folk", L"Eurodance", L"Dream", L"Southern Rock",
    L"Comedy", L"Cult", L"Gangsta Rap", L"Top 40", L"Christian Rap", L"Pop/Funk", L"Jungle",
    L"Native American", L"Cabaret", L"New Wave", L"Psychedelic", L"Rave", L"Showtunes", L"Trailer",
    L"Lo-Fi", L"Tribal", L"Acid Punk", L"Acid Jazz", L"Polka", L"Retro", L"Musical", L"Rock & Roll",
    L"Hard Rock", L"Folk", L"Folk-Rock", L"National Folk", L"Swing", L"Fast Fusion", L"Bebop", L"Latin",
    L"Revival", L"Celtic", L"Bluegrass", L"Avantgarde", L"Gothic Rock", L"Progressive Rock",
    L"Psychedelic Rock", L"Symphonic Rock", L"Slow Rock", L"Big Band", L"Chorus", L"Easy Listening",
    L"Acoustic", L"Humour", L"Speech", L"Chanson", L"Opera", L"Chamber Music", L"Sonata", L"Symphony",
    L"Booty Bass", L"Primus", L"Porn Groove", L"Satire", L"Slow Jam", L"Club", L"Tango", L"Samba",
    L"Folklore", L"Ballad", L"Power Ballad", L"Rhythmic Soul", L"Freestyle", L"Duet", L"Punk Rock",
    L"Drum Solo", L"A Cappella", L"Euro-House", L"Dance Hall", L"Goa", L"Drum & Bass", L"Club-House",
    L"Hardcore", L"Terror", L"Indie", L"BritPop", L"Afro-Punk", L"Polsk Punk", L"Beat",
    L"Christian Gangsta Rap", L"Heavy Metal", L"Black Metal", L"Crossover", L"Contemporary Christian",
    L"Christian Rock", L"Merengue", L"Salsa", L"Thrash Metal", L"Anime", L"JPop", L"Synthpop", L"Abstract",
    L"Art Rock", L"Baroque", L"Bhangra", L"Big Beat", L"Breakbeat", L"Chillout", L"Downtempo", L"Dub",
    L"EBM", L"Eclectic", L"Electro", L"Electroclash", L"Emo", L"Experimental", L"Garage", L"Global", L"IDM",
    L"Illbient", L"Industro-Goth", L"Jam Band", L"Krautrock", L"Leftfield", L"Lounge", L"Math Rock",
    L"New Romantic", L"Nu-Breakz", L"Post-Punk", L"Post-Rock", L"Psytrance", L"Shoegaze", L"Space Rock",
    L"Trop Rock", L"World Music", L"Neoclassical", L"Audiobook", L"Audio Theatre", L"Neue Deutsche Welle",
    L"Podcast", L"Indie Rock", L"G-Funk", L"Dubstep", L"Garage Rock", L"Psybient",
};

// Names that programs have used for the same numbers.
static constexpr struct {
    // Has an effect only if it isn't in Genres, which is searched first.
    std::wstring_view Name;
    // Index in Genres. "Bebob" has 85, for which GenreName returns "Bebop".
    int Code;
} OtherSpellings[] = {
    {L"AlternRock", 40}, {L"Alt. Rock", 40}, {L"Gangsta", 59}, {L"Psychadelic", 67}, {L"Folk/Rock", 81},
    {L"Fast-Fusion", 84}, {L"Bebob", 85}, {L"Acapella", 123}, {L"A capella", 123},
    {L"Hardcore Techno", 129}, {L"Christian Gangsta", 136}, {L"J-Pop", 146},
};
// clang-format on

static_assert(std::size(Genres) == 192);

std::wstring_view GenreName(int code)
{
    // Both ends are checked, so that the -1 of GenreCode and numbers from 192 give an empty view.
    // Other views refer to the static table and stay valid.
    return code >= 0 && code < int(std::size(Genres)) ? Genres[code] : std::wstring_view();
}

int GenreCode(std::wstring_view name)
{
    // Case is ignored, but otherwise the whole name must match: "hip-hop" gives 7, while "Hip Hop"
    // is unknown.
    for (int code = 0; code < int(std::size(Genres)); code++)
        if (WStrEqualNoCase(Genres[code], name))
            return code;
    // Several spellings can share a number: "AlternRock" and "Alt. Rock" both give 40, the
    // position of "Alternative Rock".
    for (const auto &other : OtherSpellings)
        if (WStrEqualNoCase(other.Name, name))
            return other.Code;
    // 0 can't stand for an unknown name, since it is the number of "Blues".
    return -1;
}

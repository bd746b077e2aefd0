#include "tags/genres.h"

#include "core/text/text.h"

#include <iterator>

// clang-format off
static constexpr std::wstring_view Genres[] = {
    L"Blues", L"Classic Rock", L"Country", L"Dance", L"Disco", L"Funk", L"Grunge", L"Hip-Hop", L"Jazz",
    L"Metal", L"New Age", L"Oldies", L"Other", L"Pop", L"R&B", L"Rap", L"Reggae", L"Rock", L"Techno",
    L"Industrial", L"Alternative", L"Ska", L"Death Metal", L"Pranks", L"Soundtrack", L"Euro-Techno",
    L"Ambient", L"Trip-Hop", L"Vocal", L"Jazz+Funk", L"Fusion", L"Trance", L"Classical", L"Instrumental",
    L"Acid", L"House", L"Game", L"Sound Clip", L"Gospel", L"Noise", L"AlternRock", L"Bass", L"Soul",
    L"Punk", L"Space", L"Meditative", L"Instrumental Pop", L"Instrumental Rock", L"Ethnic", L"Gothic",
    L"Darkwave", L"Techno-Industrial", L"Electronic", L"Pop-Folk", L"Eurodance", L"Dream",
    L"Southern Rock", L"Comedy", L"Cult", L"Gangsta", L"Top 40", L"Christian Rap", L"Pop/Funk", L"Jungle",
    L"Native American", L"Cabaret", L"New Wave", L"Psychadelic", L"Rave", L"Showtunes", L"Trailer",
    L"Lo-Fi", L"Tribal", L"Acid Punk", L"Acid Jazz", L"Polka", L"Retro", L"Musical", L"Rock & Roll",
    L"Hard Rock", L"Folk", L"Folk-Rock", L"National Folk", L"Swing", L"Fast Fusion", L"Bebob", L"Latin",
    L"Revival", L"Celtic", L"Bluegrass", L"Avantgarde", L"Gothic Rock", L"Progressive Rock",
    L"Psychedelic Rock", L"Symphonic Rock", L"Slow Rock", L"Big Band", L"Chorus", L"Easy Listening",
    L"Acoustic", L"Humour", L"Speech", L"Chanson", L"Opera", L"Chamber Music", L"Sonata", L"Symphony",
    L"Booty Bass", L"Primus", L"Porn Groove", L"Satire", L"Slow Jam", L"Club", L"Tango", L"Samba",
    L"Folklore", L"Ballad", L"Power Ballad", L"Rhythmic Soul", L"Freestyle", L"Duet", L"Punk Rock",
    L"Drum Solo", L"Acapella", L"Euro-House", L"Dance Hall", L"Goa", L"Drum & Bass", L"Club-House",
    L"Hardcore", L"Terror", L"Indie", L"BritPop", L"Afro-Punk", L"Polsk Punk", L"Beat",
    L"Christian Gangsta", L"Heavy Metal", L"Black Metal", L"Crossover", L"Contemporary Christian",
    L"Christian Rock", L"Merengue", L"Salsa", L"Thrash Metal", L"Anime", L"JPop", L"SynthPop",
};
// clang-format on

// The differences between the lists and the table above.
static constexpr struct {
    GenreList List;
    int Code;
    std::wstring_view Name;
} OwnNames[] = {
    {GenreList::ID3v1, 126, L"Undefined"},       {GenreList::ID3v1, 127, L"[No Genre]"},
    {GenreList::ID3v2, 40, L"Alternative Rock"}, {GenreList::ID3v2, 81, L"Folk/Rock"},
    {GenreList::ID3v2, 84, L"Fast-Fusion"},      {GenreList::ID3v2, 123, L"A capella"},
    {GenreList::MP4, 81, L"Folk/Rock"},          {GenreList::MP4, 84, L"Fast-Fusion"},
    {GenreList::MP4, 123, L"A capella"},
};

static constexpr int CountOf(GenreList list)
{
    return list == GenreList::ID3v1 ? 128 : list == GenreList::ID3v2 ? 126 : int(std::size(Genres));
}
static_assert(std::size(Genres) == 148);

std::wstring_view GenreName(int code, GenreList list)
{
    if (code < 0 || code >= CountOf(list))
        return {};
    for (const auto &own : OwnNames)
        if (own.List == list && own.Code == code)
            return own.Name;
    return Genres[code];
}

int GenreCode(std::wstring_view name, GenreList list)
{
    for (int code = 0; code < CountOf(list); code++)
        if (WStrEqualNoCase(GenreName(code, list), name))
            return code;
    return -1;
}

/*
 * Tests the text files that hold genres and tag edit fields, the numbered genres, and the repair
 * of artist names that contain slashes. The fixture points the application folder at a scratch
 * folder through an environment variable, so each test of a list starts without files. A missing
 * genre list is created with defaults, while an existing one is read whatever its encoding and
 * line ends are.
 */
#include "tags/name_lists.h"

#include "core/application.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "tags/artist_names.h"
#include "tags/genres.h"

class NameLists : public testing::Test
{
protected:
    NameLists() { SetAppFolder(L"Test", false); }

    void Write(const std::string &name, const std::string &text) const
    {
        folder_.Write("Test/" + name, XMem(text.begin(), text.end()));
    }

    ScratchFolder folder_;
    // Members are set up in the order of their declaration, so the folder has to come first: this
    // one uses its path. Both are ready before the constructor's body calls SetAppFolder.
    EnvironmentChange environment_{"_APPDATA_OVERRIDE", (folder_ / "").c_str()};
};

TEST_F(NameLists, AreWrittenWhenMissing)
{
    XStrList genres, fields;
    LoadGenreList(genres);
    EXPECT_EQ(genres.Count(), 126u);
    EXPECT_EQ(genres[0], L"A Cappella");
    EXPECT_EQ(genres[125], L"Vocal");
    const XMem file = folder_.Read("Test/genres.txt");
    EXPECT_EQ(std::string(file.begin(), file.begin() + 12), "Blues\r\nClass");
    LoadDefaultTagEditFields(fields);
    EXPECT_EQ(fields, DefaultTagEditFields());
}

TEST_F(NameLists, ReadWhatUsersAndEditorsWrite)
{
    for (const std::string text : {"rock\n\nBl\xC3\xBC"
                                   "es",
                                   "\xEF\xBB\xBFrock\r\nBl\xC3\xBC"
                                   "es\r\n",
                                   "rock\rBl\xFC"
                                   "es"}) {
        folder_.Run("mkdir -p Test");
        Write("genres.txt", text);
        XStrList genres;
        LoadGenreList(genres);
        // The file names rock first, so the loaded list is sorted. The blank line is dropped, and
        // a lone byte FC, which is not valid UTF-8, is read as the ü of Windows-1252.
        EXPECT_EQ(genres, (XStrList{L"Blües", L"rock"})) << text;
    }
    // Blank lines and trailing blanks go, but unlike the genres these fields keep their order.
    EXPECT_TRUE(SaveDefaultTagEditFields(L"Título \n\nArtist"));
    XStrList fields;
    LoadDefaultTagEditFields(fields);
    EXPECT_EQ(fields, (XStrList{L"Título", L"Artist"}));
}

TEST(Genres, AreFoundInSeveralSpellings)
{
    for (const auto &[code, name, other] : {std::tuple(0, L"Blues", L"blues"),
                                            {67, L"Psychedelic", L"Psychadelic"},
                                            {81, L"Folk-Rock", L"Folk/Rock"},
                                            {126, L"Goa", L"GOA"},
                                            {191, L"Psybient", L"Psybient"}}) {
        EXPECT_EQ(XStr(GenreName(code)), name);
        EXPECT_EQ(GenreCode(other), code);
    }
    EXPECT_EQ(XStr(GenreName(192)), L"");
    EXPECT_EQ(GenreCode(L"Unheard of"), -1);
}

TEST(ArtistNames, KeepTheirSlashes)
{
    // A carriage return separates values. It becomes a slash only inside a known name, so A and B
    // stay two artists.
    for (const auto &[split, whole] : {std::pair(L"ac\rdc", L"ac/dc"),
                                       {L"+\r -", L"+/ -"},
                                       {L"A\rB", L"A\rB"},
                                       {L"X\rDD\rMM\rYYYY\rAC\rDC", L"X\rDD/MM/YYYY\rAC/DC"}}) {
        XStr value = split;
        RestoreSlashNames(value);
        EXPECT_EQ(value, whole);
    }
}

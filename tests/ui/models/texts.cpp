/*
 * Checks the helpers for texts, paths, formatted values and moved rows, largely by round trips:
 * what one function writes, its counterpart has to read back unchanged.
 */
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "support/windows.h"
#include "ui/models/formatters.h"
#include "ui/models/reorder.h"
#include "ui/models/text.h"
#include "ui/models/units.h"
#include "ui/models/urls.h"

TEST(Text, PathsSurviveConversionToQtAndURLs)
{
    // The first name holds bytes that are not valid UTF-8, the second characters with a meaning in
    // URLs, and the third a literal "%41" that must not turn into "A".
    for (const char *bytes :
         {"/m/caf\xE9 \xFF.flac", "/m/100% a#b?c \"d\".mp3", "/m/\xF0\x9F\x8E\xB5 %41.wav"}) {
        const XStr path = PathFromOS(bytes);
        EXPECT_EQ(toX(toQ(path)), path);
        const QByteArray url = urlFromLocation(path).toEncoded();
        EXPECT_EQ(locationFromUrl(QUrl::fromEncoded(url)), path);
        EXPECT_EQ(locationFromArgument(url.constData()), path);
        EXPECT_EQ(locationFromArgument(bytes), path);
    }
    // A remote URL keeps its escapes, whereas a file URL becomes a plain path.
    EXPECT_EQ(locationFromArgument("http://host/a%20b.mp3"), L"http://host/a%20b.mp3");
}

TEST(Text, SymbolicLinksInArgumentsAreNotResolved)
{
    const ScratchFolder folder;
    folder.Run("mkdir music best && touch music/x.flac && ln -s ../music/x.flac best/");
    const XStr link = PathFromOS(folder / "best/x.flac");
    EXPECT_EQ(locationFromArgument((folder / "best/x.flac").c_str()), link);
    EXPECT_EQ(locationFromArgument((folder / "music/../best/x.flac").c_str()), link);
    // The working folder belongs to the whole process, so later tests need it restored.
    const auto previous = std::filesystem::current_path();
    std::filesystem::current_path(folder / "best");
    EXPECT_EQ(locationFromArgument("x.flac"), link);
    std::filesystem::current_path(previous);
}

TEST(Text, SortsLikeAFileManager)
{
    const QStringList sorted = {"02 b", "2 c", "10 a", "abba", "Ärzte", "Beck", "beck 9", "Beck 10"};
    QStringList names(sorted.rbegin(), sorted.rend());
    std::ranges::sort(names, [](const QString &a, const QString &b) { return compareNaturally(a, b) < 0; });
    EXPECT_EQ(names.join('|'), sorted.join('|'));
}

TEST(Formatters, ParseWhatTheyFormat)
{
    for (const uint64_t milliseconds : {0, 59'500, 3'723'004, 90'000'000})
        EXPECT_EQ(ZKTTimeFormatter::parse(ZKTTimeFormatter::format(milliseconds)), milliseconds);
    EXPECT_EQ(ZKTTimeFormatter::format(3'723'004), "1:02:03.004");
    // Each field is limited to 59, so this gives 59:59.
    EXPECT_EQ(ZKTTimeFormatter::parse("75:99"), 59 * 60'000 + 59'000);
    EXPECT_FALSE(ZKTTimeFormatter::parse("1:2:3:4"));
    EXPECT_EQ(CDTimeFormatter::format(59), "0:59");
    EXPECT_EQ(CDTimeFormatter::parse("1:02:03"), 3723);

    EXPECT_EQ(ZKTFrequencyFormatter().parse("5.5 kHz"), 5500);
    EXPECT_EQ(ZKTDecibelFormatter().parse(u"-3\u066B5"_qs), -3.5);
    EXPECT_EQ(ZKTDecibelFormatter().format(-0.5), "-0.50 dB");
    // The parsed -30 is raised to the minimum of -20.
    EXPECT_EQ(ZKTDecibelFormatter{.minValue = -20}.parse(" -30db"), -20);
    EXPECT_EQ(ZKTHexFormatter{4}.format(0x12345), "2345");
    EXPECT_EQ(ZKTHexFormatter::parse("1fz"), 31u);
    EXPECT_EQ(QXTrailingDotsFormatter().format("  a b \r\nc"), "··a b· (...)");

    // 20 × log10(1.5) is about 3.52.
    EXPECT_NEAR(QXUnitConvert::percentToDB(150), 3.52, 0.01);
    EXPECT_EQ(QXUnitConvert::percentToDB(0), -96.3);
    EXPECT_EQ(QXUnitConvert::dBToPercentInt(-6), 50);
}

TEST(MoveItems, MovesRowsAsOneBlock)
{
    // The destination counts rows as they were before the move. Rows 0 and 1 of "abcde" moved to 3
    // land before "d", so the block starts at 3 - 2 = 1. A destination beyond the end, such as 9,
    // means the end.
    const struct {
        QList<int> rows;
        int destination, first;
        const char *order;
    } cases[] = {
        {{0, 1}, 3, 1, "cabde"}, {{0, 4}, 2, 1, "baecd"}, {{1, 3}, 9, 3, "acebd"}, {{2, 4}, 0, 0, "ceabd"}};
    for (const auto &each : cases) {
        std::string items = "abcde";
        EXPECT_EQ(moveItems(items, each.rows, each.destination), each.first);
        EXPECT_EQ(items, each.order);
    }
}

/*
 * Checks what is read from media files, the column texts, sort keys and filter values derived from
 * it, the writing of tags, and a cache that loads many files in the background. Files are
 * generated with sox and flac in a SettingsFolder, so the expected lengths, channels and tags
 * follow from the command lines. The cache tests have to wait for countLoaded() or for an
 * Observer, because loading goes on beside the test.
 */
#include "conversion/file_info_cache.h"
#include "conversion/file_info_columns.h"

#include "engine/queries/tag_update.h"
#include "support/eventually.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

#include <condition_variable>

TEST(FileInfo, ContainsTagsAndAudioProperties)
{
    const SettingsFolder files;
    files.Run(
        "sox -n -r 44100 -b 16 -c 2 x.wav synth 2 pinknoise && "
        "flac -s x.wav -o Song.FLAC --tag=ARTIST=A --tag=ALBUM=X --tag=TRACKNUMBER=7 --tag=DISCNUMBER=1/2 "
        "--tag='ALBUM ARTIST=Y' --tag='ALBUM ARTIST=Z'");
    const QXMediaFileInfo info = QXMediaFileInfo::infoForFile(PathFromOS(files / "Song.FLAC"));
    EXPECT_EQ(info.lengthMS(), 2000);
    EXPECT_FALSE(info.formatName.IsEmpty());
    EXPECT_GT(info.bitRate(), 300);
    EXPECT_GT(info.lastModified, 0u);

    const QXFileInfoColumns columns(info);
    // The two album artists are joined with "; ", and DISCNUMBER=1/2 and TRACKNUMBER=7 are padded
    // to 01/02 and 07.
    EXPECT_EQ(columns.getValue(L"Album Artist - Album - Disc - Track"), L"Y; Z - X - 01/02 - 07");
    EXPECT_EQ(columns.getValue(L"Length"), L"0:02");
    // Sort keys are looked up with the exact case of the column name: "length" has none, "Length"
    // gives the 2000 ms.
    EXPECT_EQ(columns.getSortKey(L"length"), std::nullopt);
    EXPECT_EQ(columns.getSortKey(L"Length"), 2000);
    EXPECT_EQ(columns.getValue(L"Sample Size"), L"16 bit");
    EXPECT_EQ(columns.getValue(L"Track"), L"07");

    files.Run("touch x.xyz");
    const QXMediaFileInfo unknown = QXMediaFileInfo::infoForFile(PathFromOS(files / "x.xyz"));
    EXPECT_TRUE(unknown.IDTags.Tags.empty() && unknown.formatName.IsEmpty());
    EXPECT_GT(unknown.lastModified, 0u);
}

TEST(FileInfo, ListsFilterValuesOfAField)
{
    const auto groups = [](std::initializer_list<std::pair<const wchar_t *, const wchar_t *>> tags,
                           const wchar_t *field) {
        QXMediaFileInfo info;
        for (const auto &[name, value] : tags)
            info.IDTags.Add(name, value);
        return info.metaFilterValues(field);
    };
    using Groups = std::set<XStr>;
    EXPECT_EQ(groups({{L"album", L"X"}, {L"artist", L"A"}}, L"album"), Groups{L"A - X"});
    // Multiple values are separated by a carriage return. The first album artist, B, names the
    // group, and the case of the field name does not matter.
    EXPECT_EQ(groups({{L"album", L"X"}, {L"Album Artist", L"B\rC"}}, L"Album"), Groups{L"B - X"});
    // The compilation flag takes the artist out of the group name, or a sampler would fall apart
    // into a group per artist.
    EXPECT_EQ(groups({{L"album", L"X"}, {L"artist", L"A"}, {L"compilation", L"1"}}, L"album"), Groups{L"X"});
    // The empty values after the last separators must not become groups of their own.
    EXPECT_EQ(groups({{L"genre", L"Rock\rPop\r\r"}}, L"genre"), (Groups{L"Pop", L"Rock"}));
    EXPECT_EQ(groups({}, L"year"), Groups{L"[no year]"});
    EXPECT_EQ(groups({{L"artist", L"A"}}, L"album artist"), Groups{L"A"});
}

TEST(FileInfo, DescribesCDTracks)
{
    const QXMediaFileInfo track = QXMediaFileInfo::cddaInfoWithLengthFrames(13);
    // A CD has 75 frames per second, and 13 * 1000 / 75 = 173.3 is cut to 173 ms. With 2352 bytes
    // per frame, the size is 13 * 2352 = 30576.
    EXPECT_EQ(track.lengthMS(), 173);
    EXPECT_EQ(track.AudioInfo.FileSize, 30576);
    EXPECT_EQ(track.AudioInfo.bps, 1411200);
    EXPECT_EQ(track.AudioInfo.WFXEx.dwChannelMask, 3u);
}

TEST(TagUpdate, WritesAndDeletesTags)
{
    const SettingsFolder files;
    files.Run("sox -n -r 44100 -b 16 x.flac synth 1 pinknoise && echo x > bad.flac");
    QXTagUpdate update(PathFromOS(files / "x.flac"));
    EXPECT_TRUE(update.isOpen() && update.canWriteTags());
    NTag tags;
    tags.Add(L"Title", L"T");
    tags.Add(L"Artist", L"A");
    EXPECT_TRUE(update.writeTags(tags));
    // An empty list deletes nothing: the title is still there afterwards, until deleteAllTags()
    // removes it.
    EXPECT_TRUE(update.deleteTags({}));
    EXPECT_TRUE(update.deleteTags({L"Artist"}));
    EXPECT_EQ(update.readBack()->GetValue(L"title"), L"T");
    EXPECT_FALSE(update.readBack()->Contains(L"artist"));
    EXPECT_TRUE(update.deleteAllTags());
    EXPECT_FALSE(update.readBack()->Contains(L"title"));
    EXPECT_TRUE(update.getErrors().IsEmpty());

    QXTagUpdate bad(PathFromOS(files / "bad.flac"));
    EXPECT_FALSE(bad.writeTags(tags));
    EXPECT_FALSE(bad.getErrors().IsEmpty());
    EXPECT_FALSE(QXTagUpdate(L"/x.xyz").isOpen());
}

TEST(FileInfoCache, LoadsAllFilesOnlyForObservers)
{
    const SettingsFolder files;
    files.Run("sox -n -r 8000 -b 16 -c 1 x.wav synth 0.01 pinknoise");
    XStrList list;
    for (int i = 0; i < 600; ++i)
        list.Add(PathFromOS(files / "x.wav"));
    std::mutex mutex;
    std::condition_variable changed;
    size_t reported = 0;
    QXFileInfoCache cache(list);
    // Without an observer, loading stops after 500 of the 600 files, so index 500 is the first one
    // without information.
    ASSERT_TRUE(Eventually([&] { return cache.countLoaded() >= 500; }));
    usleep(50000);   // time in which a loader that does not stop would read more
    EXPECT_EQ(cache.countLoaded(), 500u);
    EXPECT_FALSE(cache.infoForIndex(500));
    const QXFileInfoCache::Observer observer(cache, [&](size_t count) {
        const std::lock_guard lock(mutex);
        reported = count;
        changed.notify_all();
    });
    std::unique_lock lock(mutex);
    // The condition is checked before waiting, so a report that came before the lock was taken is
    // not lost.
    EXPECT_TRUE(changed.wait_for(lock, std::chrono::minutes(5), [&] { return reported == 600; }));
    lock.unlock();
    EXPECT_EQ(cache.infoForIndex(599)->AudioInfo.WFXEx.nChannels, 1);
}

TEST(FileInfoCache, TakesOverWhatAnEarlierOneKnows)
{
    const SettingsFolder files;
    files.Run("sox -n -r 8000 -b 16 -c 1 x.wav synth 0.01 pinknoise; "
              "for i in 1 2 3; do flac -s x.wav -o $i.flac --tag=TITLE=$i; done");
    const auto load = [&](const XStrList &paths, const std::shared_ptr<QXFileInfoCache> &earlier) {
        const auto cache = std::make_shared<QXFileInfoCache>(paths, earlier);
        EXPECT_TRUE(Eventually([&] { return cache->countLoaded() == paths.Count(); }));
        return cache;
    };
    const XStrList all = {PathFromOS(files / "1.flac").c_str(), PathFromOS(files / "2.flac").c_str(),
                          PathFromOS(files / "3.flac").c_str()};
    const auto earlier = load({all[0].c_str(), all[2].c_str()}, {});
    const auto cache = load(all, earlier);
    for (size_t i = 0; i < 3; ++i)
        EXPECT_EQ(cache->infoForIndex(i)->IDTags.GetValue(L"Title"), XStr::Printf(L"%d", i + 1));
    // 3.flac has index 2 here and index 1 in the earlier cache, so what is known must be found by
    // path, not by position.
    EXPECT_EQ(cache->infoForIndex(2), earlier->infoForIndex(1));
}

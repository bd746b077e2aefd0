/*
 * Drives the tag editor's context and table model directly, with no window. Command-line tools
 * create the audio files. A test then opens the folder, edits rows of the model and applies them,
 * and mostly reads the result back with other programs, so that the editor's own reader is not its
 * only witness. The context is empty until open() has run, and the other helpers need it. One
 * delegate is shared by the contexts of a test and records, in order, which files are opened for
 * writing. That record shows whether unchanged files are left alone.
 */
#include "core/application.h"
#include "formats/ape/ape_files.h"
#include "music_folder.h"
#include "support/child.h"
#include "ui/models/text.h"
#include "ui/tageditor/state/context.h"
#include "ui/tageditor/state/file_loading.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <utility>

namespace
{

using Phase = ZKTEditTagsCtx::Phase;

// The standard delegate, which also records the files that it opens, and can reject one.
struct RecordingDelegate : ZKTEditTagsDelegateStd {
    std::optional<QXMediaFileInfo> getInfo(const XStr &path) override
    {
        // An exception leaves the reader here, which is a different path from an empty optional
        // for a file that has no readable info.
        if (hasNoMemory)
            throw std::bad_alloc();
        return ZKTEditTagsDelegateStd::getInfo(path);
    }
    std::unique_ptr<ZKTEditTagsSession> beginUpdate(const XStr &path) override
    {
        // The name is recorded before onOpen runs and before a rejection. A rejected file thus
        // counts as opened, and onOpen can tell from opened.Count() which file is current.
        opened.Add(GetFileName(path));
        if (onOpen)
            onOpen();
        // A null session makes the context report the file as one whose format cannot be written.
        return GetFileName(path) == rejectedFile ? nullptr : ZKTEditTagsDelegateStd::beginUpdate(path);
    }

    bool hasNoMemory = false;
    XStrList opened;
    XStr rejectedFile;
    std::function<void()> onOpen;
};

class TagEditorSession : public MusicFolder
{
protected:
    // Can be called again to read the files afresh, because emplace() destroys the earlier context
    // first. It waits for the end of Reading rather than for Editing, so that a folder without
    // usable files also ends the wait. A failed ASSERT leaves only this helper, not the test that
    // called it.
    void open(const std::string &name = "music")
    {
        context.emplace(XStrList{path(name).c_str()}, delegate);
        ASSERT_TRUE(waitUntil([&] { return context->phase() != Phase::Reading; }));
    }

    TagTableModel &rows() { return context->tags(); }

    // Edits the field in whatever songs the context currently shows. A field that has no row gets
    // one: the new entry is named in column 0 first, and the inner assignment keeps its row number
    // for the value in column 1.
    void type(const wchar_t *field, const QString &text)
    {
        int row = rows().findEntry(field);
        if (row < 0)
            rows().setData(rows().index(row = rows().addNewEntry(), 0), toQ(field));
        rows().setData(rows().index(row, 1), text);
    }

    TagWriteResult apply()
    {
        // The callback may come after beginUpdate() has returned, so the result is kept in an
        // optional until then. If it does not come in time, the expectation fails and value()
        // throws, which ends the test.
        std::optional<TagWriteResult> result;
        context->beginUpdate([&](const TagWriteResult &given) { result = given; });
        EXPECT_TRUE(waitUntil([&] { return result.has_value(); }));
        return result.value();
    }

    // Declared before the context, because members are destroyed in reverse order and the delegate
    // must outlive its user here. Its record of opened files grows over several apply() calls
    // unless a test clears it.
    const std::shared_ptr<RecordingDelegate> delegate = std::make_shared<RecordingDelegate>();
    std::optional<ZKTEditTagsCtx> context;
};

}   // namespace

TEST_F(TagEditorSession, DoesNotWaitForAReaderThatHasFailed)
{
    std::atomic<bool> alerted = false;
    // AlertUser is a replaceable global function. The replacement refers to a local variable, so
    // the former one has to be back before the test returns.
    const auto before = std::exchange(AlertUser, [&](std::wstring_view) { alerted = true; });
    makeFlac("music/song.flac");
    // Set before open(), which starts the reading.
    delegate->hasNoMemory = true;
    open();
    AlertUser = before;
    EXPECT_EQ(context->phase(), Phase::NoFiles);
    EXPECT_TRUE(alerted);
}

TEST_F(TagEditorSession, NamesFoldersThatCannotBeRead)
{
    // The test's folder gets mode 755 so that the child can still enter it without root rights.
    // The closed folder gets mode 0.
    files.Run(
        "chmod 755 . && mkdir -p music/open music/closed && touch music/open/a.flac && chmod 0 music/closed");
    // Root can list a folder whatever its mode, so the rights must be dropped for the test to mean
    // anything. That happens in a child process, as the tests that follow still need them.
    EXPECT_TRUE(RunInChild([&] {
        DropRootPrivileges();
        LeftOutFiles leftOut;
        const XStr music = PathFromOS(files / "music");
        // The empty a.flac counts as one loaded file, and the closed folder is reported by its
        // path instead of being skipped silently.
        return loadFiles({music.c_str()}, *delegate, leftOut).size() == 1 &&
               leftOut.unreadable == XStrList{AppendPathComponent(music, L"closed").c_str()};
    }));
    files.Run("chmod 700 music/closed");
}

TEST_F(TagEditorSession, ListsRegularFilesInNaturalOrder)
{
    makeFlac("music/10.flac");
    // Five of these must be left out: the hidden file, the one inside x.app, the pipe, the link
    // and the text file. The link points to its own folder, so following it would not end. A
    // broken.flac without audio still belongs to the list.
    files.Run("cd music && mkdir 3 x.app && for n in 2 1 3/a .hidden x.app/b; do cp 10.flac $n.flac; done && "
              "mkfifo pipe.flac && ln -s . loop && echo > notes.txt && echo > broken.flac");
    open();
    XStrList names;
    for (const ZKTEditTagsIntermediate &file : context->files())
        names.Add(GetFileName(file.url));
    // Numbers are compared by value and folders are sorted among files: 1, 2, then folder 3 with
    // a.flac, then 10. Plain text order would put 10 before 2.
    EXPECT_EQ(names.Join(L" "), L"1.flac 2.flac a.flac 10.flac broken.flac");
    // Files 0 and 3 are 1.flac and 10.flac, copies with the same cover. The picture to be edited
    // starts out equal to the one in the file.
    EXPECT_EQ(context->files()[0].artwork.at(0), context->files()[3].artworkInFile.at(0));
    // The four copies share the album "Old", so it is broken.flac, which has none, that makes the
    // values differ.
    EXPECT_EQ(rows().findValue(L"Album"), L"<different>");

    std::vector<int> visited;
    // The songs form a ring with one more position, -1, for all files. With five files, a step
    // back from -1 leads to 4, and a step forward from 4 leads to -1 again.
    for (const int direction : {-1, 1, 1, 1, -1, -1}) {
        context->cycleFiles(direction);
        visited.push_back(context->singleEdit());
    }
    EXPECT_EQ(visited, (std::vector{4, -1, 0, 1, 0, -1}));
}

TEST_F(TagEditorSession, WritesOnlyChangedFields)
{
    makeFlac("music/1.flac", "-T COMPILATION=0 -T MOOD=calm -T GENRE=Folk");
    makeFlac("music/2.flac", "-T COMPILATION=1 -T MOOD=wild -T GENRE=Folk");
    open();
    // This is what both files already hold, as one value. Taken for an edit, it would be split at
    // the semicolon, and 1.flac would be opened as well.
    type(L"Artist", "A; B");
    type(L"Album", "New");
    context->setSingleEdit(0);
    // Takes back the new album for the first song alone, which leaves 1.flac with no change to
    // write.
    type(L"Album", "Old");
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(delegate->opened.Join(L" "), L"2.flac");
    EXPECT_EQ(comments("music/2.flac", "ALBUM"), "New\n");

    context->setSingleEdit(ZKTEditTagsCtx::allFiles);
    // Composer is split at the semicolon into two values, while Lyrics keeps semicolons and blank
    // lines as text.
    type(L"Composer", "C;D");
    type(L"Lyrics", "one; two\n\nthree");
    // For 2.flac, which holds 1, this removes the tag. In 1.flac the value is 0 already, so its
    // tag stays as it is.
    type(L"Compilation", "0");
    rows().tryRemoveRow(rows().findEntry(L"Mood"));
    rows().tryRemoveRow(rows().findEntry(L"Genre"));
    // Removing a standard field such as Genre clears its value but keeps its row.
    EXPECT_GE(rows().findEntry(L"Genre"), 0);
    EXPECT_TRUE(apply().isComplete());
    EXPECT_FALSE(context->edited());
    for (const auto &[field, values] : std::map<std::string, std::string>{{"ARTIST", "A; B\n"},
                                                                          {"DATE", "2019-03-04\n"},
                                                                          {"TITLE", "2.flac\n"},
                                                                          {"COMPOSER", "C\nD\n"},
                                                                          {"COMPILATION", ""},
                                                                          {"MOOD", ""},
                                                                          {"GENRE", ""}})
        EXPECT_EQ(comments("music/2.flac", field), values) << field;
    EXPECT_EQ(comments("music/1.flac", "COMPILATION"), "0\n");
    EXPECT_EQ(rows().entryAt(rows().findEntry(L"Lyrics"))->displayValue(), L"one; two\n\nthree");
}

TEST_F(TagEditorSession, GivesEachSongItsTitleOfAPastedList)
{
    makeFlac("music/a.flac", "-T TRACKNUMBER=10");
    makeFlac("music/b.flac", "-T TRACKNUMBER=2");
    makeFlac("music/c.flac", "-T TRACKNUMBER=1");
    open();
    // Lines are dealt out by track number, not by file name: c.flac is 1, b.flac 2 and a.flac 10,
    // so a.flac gets the third line. The leading numbers and the blank line are dropped.
    type(L"Title", "1. One\n2. Two\n\n3. Ten");
    // A comment may have several lines, so each song gets the whole text.
    type(L"Comment", "a\nb\nc");
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(comments("music/a.flac", "TITLE"), "Ten\n");
    EXPECT_EQ(comments("music/b.flac", "TITLE"), "Two\n");
    EXPECT_EQ(comments("music/b.flac", "COMMENT"), "a\nb\nc\n");

    // Without their numbers the three titles would be the same, so here the numbers stay.
    type(L"Title", "1. Satz\n2. Satz\n3. Satz");
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(comments("music/*.flac --no-filename", "TITLE"), "3. Satz\n2. Satz\n1. Satz\n");

    // The first column and the length at the end are dropped. "99 Tage" keeps its number because
    // that is in the title's own column, and a tab within a title becomes a space.
    type(L"Title", "1\tUno\t3:11\n2\t99 Tage\t0:59\n3\tDue\tvolte\t1:12:00");   // a table of a web page
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(comments("music/*.flac --no-filename", "TITLE"), "Due volte\n99 Tage\nUno\n");
}

TEST_F(TagEditorSession, KeepsLinesAndValuesThatWereNotEdited)
{
    const std::map<std::string, std::vector<std::string>> fields = {
        {"LYRICS", {"One; two\nthree", "Eins; zwei\n\ndrei"}},
        {"COMMENT", {"One; two", "three"}},
        {"DESCRIPTION", {"One; two.\nThree"}},
        {"PERFORMER", {"A; B", "C"}},
        {"PURL", {"http://example.org/?a=1;b=2"}},
    };
    std::string options;
    for (const auto &[name, values] : fields)
        for (const std::string &value : values)
            options += " -T '" + name + "=" + value + "'";
    makeFlac("music/1.flac", options);
    open();
    for (const auto &[name, values] : fields) {
        const XStr field = XStr::FromUTF8(name);
        // Appends to the text as shown, which joins several values into one. Writing must split it
        // at the same places again, so that only the last value gains the mark.
        type(field.c_str(), toQ(rows().entryAt(rows().findEntry(field))->displayValue()) + "!");
    }
    // New values have no earlier form to follow. Mood is then split at the semicolon, and Notes is
    // not.
    type(L"Mood", "calm; wild");
    type(L"Notes", "One; two.\nThree");
    EXPECT_TRUE(apply().isComplete());

    for (const auto &[name, values] : fields) {
        std::string expected;
        // The last value is recognized by its text, so the values of one field in the table above
        // must differ from each other.
        for (const std::string &value : values)
            expected += name + "=" + value + (value == values.back() ? "!\n" : "\n");
        EXPECT_EQ(files.Run("metaflac --show-tag=" + name + " music/1.flac"), expected);
    }
    EXPECT_EQ(comments("music/1.flac", "MOOD"), "calm\nwild\n");
    EXPECT_EQ(comments("music/1.flac", "NOTES"), "One; two.\nThree\n");
}

TEST_F(TagEditorSession, KeepsTheEditsOfFilesThatWereNotWritten)
{
    for (const char *name : {"music/1.flac", "music/2.flac", "music/3.flac"})
        makeFlac(name);
    open();
    type(L"Album", "New");
    delegate->rejectedFile = L"2.flac";
    delegate->onOpen = [&] {
        // Cancels while the second file is being opened. The condition holds once in this test:
        // the second apply() adds the third and fourth names to the same record.
        if (delegate->opened.Count() == 2)
            context->cancelUpdate();
    };
    const TagWriteResult result = apply();
    EXPECT_TRUE(result.wasCancelled);
    EXPECT_EQ(std::pair(result.changed, result.files), std::pair(size_t{1}, size_t{3}));
    // The third file was not tried, so it is missing from the count of changed files but is no
    // failure.
    EXPECT_EQ(result.describeFailures(),
              path("music/2.flac") + L"\n Tag writing is not supported for this file format");
    EXPECT_TRUE(context->edited());
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "New\nOld\nOld\n");

    delegate->rejectedFile.Clear();
    EXPECT_TRUE(apply().isComplete());
    // The second apply() continues with 2.flac and 3.flac. The first file is already saved and is
    // not opened again.
    EXPECT_EQ(delegate->opened.Join(L" "), L"1.flac 2.flac 2.flac 3.flac");
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "New\nNew\nNew\n");
}

TEST_F(TagEditorSession, KeepsDifferentPicturesUntilTheirRowIsRemoved)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac", "--picture=new.png '--picture=4||||old.png'");
    open();
    ASSERT_TRUE(rows().pictures().at(0).isDifferentArtworks());
    // Clears the text fields and leaves the pictures, even where they differ between the files.
    context->clearMeta();
    apply();
    EXPECT_EQ(comments("music/2.flac", "TITLE"), "");
    EXPECT_EQ(pictures("music/2.flac"), "3:64 4:600");

    // The first file gains a back cover, and the second has its 600 pixel one replaced by this of
    // 64. The front covers, which differ, stay.
    rows().addPicture({L"Back Album Cover", {}, files.Read("new.png")});
    apply();
    EXPECT_EQ(pictures("music/1.flac"), "3:600 4:64");
    EXPECT_EQ(pictures("music/2.flac"), "3:64 4:64");
    // Leaflet pages do not replace each other as covers do: both remain, with type 5.
    for (const char *page : {"old.png", "new.png"}) {
        rows().addPicture({L"Leaflet Page", {}, files.Read(page)});
        apply();
    }
    EXPECT_EQ(pictures("music/2.flac"), "3:64 4:64 5:600 5:64");
    files.Run("metaflac --remove --block-type=PICTURE --dont-use-padding music/2.flac; metaflac "
              "--import-picture-from=new.png --import-picture-from='4||||new.png' music/2.flac");
    // Drops the context with its knowledge of the former pictures, because metaflac has just
    // replaced them.
    context.reset();
    open();

    context->setSingleEdit(1);
    // The front cover goes first. The back cover then moves up to the first picture row, where it
    // becomes "Media", type 6.
    rows().tryRemoveRow(rows().rowArtworkBase());
    rows().setPictureType(rows().rowArtworkBase(), L"Media");
    apply();
    EXPECT_EQ(pictures("music/2.flac"), "6:64");

    context->setSingleEdit(ZKTEditTagsCtx::allFiles);
    // The two files still hold different pictures, which share one row. Removing that row deletes
    // them from both.
    rows().tryRemoveRow(rows().rowArtworkBase());
    apply();
    EXPECT_EQ(pictures("music/1.flac") + pictures("music/2.flac"), "");
}

TEST_F(TagEditorSession, KeepsPicturesThatAnotherProgramChanged)
{
    makeFlac("music/1.flac", "--picture=old.png '--picture=4||||old.png' '--picture=5||||old.png'");
    open();
    // Acts as the other program: replaces all pictures while the context still remembers those
    // that it read. Each argument is the part of a picture specification before ".png".
    const auto replaceInFile = [&](const std::string &types) {
        files.Run("metaflac --remove --block-type=PICTURE --dont-use-padding music/1.flac; for type in " +
                  types + "; do metaflac --import-picture-from=\"$type.png\" music/1.flac; done");
    };
    replaceInFile("'3||||new' '4||||old' '5||||old'");
    // The second picture is the back cover. Only that removal may reach the file, where the front
    // cover has meanwhile become 64 pixels wide.
    rows().tryRemoveRow(rows().rowArtworkBase() + 1);
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(pictures("music/1.flac"), "3:64 5:600");

    replaceInFile("'8||||old' '3||||new' '5||||old'");
    // Removes the leaflet page. The picture of type 8, which the user has not seen yet, must
    // survive this write.
    rows().tryRemoveRow(rows().rowArtworkBase() + 1);
    rows().addPicture({L"Media", {}, files.Read("new.png")});
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(pictures("music/1.flac"), "3:64 8:600 6:64");
    EXPECT_FALSE(context->edited());

    replaceInFile("'8||||old' '3||||new'");   // the user deletes the same picture
    // The third picture row is now "Media", after types 3 and 8. It is already gone from the file,
    // so there is nothing left to remove, and the order that the other program chose stays.
    rows().tryRemoveRow(rows().rowArtworkBase() + 2);
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(pictures("music/1.flac"), "8:600 3:64");

    // The user's new cover replaces the other program's.
    replaceInFile("'3||||old'");
    rows().clearPictures();
    rows().addPicture({FrontCoverType, L"mine", files.Read("new.png")});
    EXPECT_TRUE(apply().isComplete());
    EXPECT_EQ(pictures("music/1.flac"), "3:64");
}

// Many players show the first picture, whatever its type.
TEST_F(TagEditorSession, PutsANewFrontCoverBeforeOtherPictures)
{
    files.Run("mkdir music && ffmpeg -v error -f lavfi -i sine=d=0.2 music/a.flac music/a.ogg music/a.wv");
    open();
    rows().addPicture({FrontCoverType, {}, files.Read("old.png")});
    rows().addPicture({L"Back Album Cover", {}, files.Read("old.png")});
    ASSERT_EQ(apply().describeFailures(), L"");
    // The new cover is added to the model when the back cover is already there. A plain append
    // would leave the 600 pixel picture first, and ffprobe, which is asked for the first picture
    // stream, would print 600.
    rows().tryRemoveRow(rows().rowArtworkBase());
    rows().addPicture({FrontCoverType, {}, files.Read("new.png")});
    ASSERT_EQ(apply().describeFailures(), L"");
    EXPECT_EQ(files.Run("for f in music/*; do ffprobe -v error -select_streams v:0 -show_entries "
                        "stream=width -of csv=p=0 $f; done"),
              "64\n64\n64\n");
}

// MP4 files store no types.
TEST_F(TagEditorSession, ShowsACoverThatFilesOfDifferentFormatsShare)
{
    makeFlac("music/2.flac", "");
    files.Run("ffmpeg -v error -f lavfi -i sine=d=0.2 music/1.m4a");
    open();
    const QXArtworkElem cover(FrontCoverType, {}, files.Read("new.png"));
    rows().addPicture(cover);
    apply();
    // The cover read back from the MP4 file has no type, yet it must count as the same picture as
    // in the FLAC file, not as a different one.
    EXPECT_EQ(rows().pictures(), ArtworkList{cover});

    delegate->opened.Clear();
    context->setSingleEdit(1);
    type(L"Album", "New");
    context->setSingleEdit(ZKTEditTagsCtx::allFiles);
    apply();
    // The missing type is no pending change either, otherwise 1.m4a would be written on each
    // apply().
    EXPECT_EQ(delegate->opened.Join(L" "), L"2.flac");
}

TEST_F(TagEditorSession, RemovesAllTagsExceptThoseAddedAfterwards)
{
    makeFlac("music/1.flac");
    open();
    context->deleteAllTags();
    // An edit made after the removal is kept, so the order of these two calls matters.
    type(L"Title", "Only");
    EXPECT_TRUE(apply().isComplete());
    // Upper case on both sides, since the case of the field name does not matter in FLAC tags.
    EXPECT_EQ(files.Run("metaflac --export-tags-to=- music/1.flac | tr a-z A-Z"), "TITLE=ONLY\n");
    EXPECT_EQ(pictures("music/1.flac"), "");
}

TEST_F(TagEditorSession, ReportsFieldsThatTheFormatCannotStore)
{
    files.Run("mkdir music && ffmpeg -v error -f lavfi -i sine=d=0.2 music/a.w64 music/a.m4a");
    open();
    type(L"Album", "New");
    type(L"Composer", "Me");
    type(L"Track", "0");
    rows().addPicture({FrontCoverType, {}, files.Read("new.png")});
    const XStr failures = apply().describeFailures();
    // Each file reports its own fields: the MP4 file cannot hold a track of 0, and the other one
    // can hold neither Composer nor pictures. The album is written to both.
    EXPECT_TRUE(failures.Contains(path("music/a.m4a") +
                                  L"\n This file format cannot hold these fields as typed: "
                                  L"Track; the other"));
    EXPECT_TRUE(failures.Contains(L"as typed: Composer, Album Art; the other"));
    // Fields that the format cannot hold are not kept as edits, since another attempt would fail
    // in the same way.
    EXPECT_FALSE(context->edited());
    open();
    EXPECT_EQ(rows().findValue(L"Album"), L"New");
    context->setSingleEdit(0);
    EXPECT_EQ(rows().findValue(L"Track"), L"");
}

TEST_F(TagEditorSession, ChangesAlbumAndCoverInEveryTagFormat)
{
    // The script prints each tag in a line of its own. For a picture it prints which of the two
    // PNG files the data contains, because the formats wrap pictures differently.
    files.Write("witness.py", [] {
        const std::string_view script = R"(
import base64, glob, mutagen
for path in sorted(glob.glob('music/*')):
    for name, value in sorted(mutagen.File(path).tags.items()):
        data = getattr(value, 'data', None) or (name == 'covr' and b''.join(value))
        data = data or (name.lower() == 'metadata_block_picture' and b''.join(map(base64.b64decode, value)))
        data = data or (name.lower().startswith('cover art') and value.value)
        if data:
            print(path, 'cover', [n for n in ('old.png', 'new.png') if open(n, 'rb').read() in data])
        else:
            print(path, name.lower(), value)
)";
        return XMem(script.begin(), script.end());
    }());
    files.Run(
        "mkdir music && ffmpeg -v error -f lavfi -i sine=d=0.2 $(for e in mp3 m4a ogg opus wv aiff; do echo "
        "-metadata album=Old -metadata title=$e -metadata artist=Me -metadata date=2019-03-04 "
        "-write_id3v2 1 music/a.$e; done)");
    WriteApe(files / "music/a.ape", {}, XMem(8820, 7));
    // FFmpeg has no encoder for these two formats, so the DSF file is assembled here byte by byte,
    // and mutagen adds the first tags to both.
    files.Run(R"(/usr/bin/python3 - <<'END'
import mutagen, mutagen.id3, struct
audio = bytes(range(256)) * 32
form = struct.pack('<4sQ6IQ2I', b'fmt ', 52, 1, 0, 2, 2, 2822400, 1, 4096 * 8, 4096, 0)
open('music/a.dsf', 'wb').write(struct.pack('<4s3Q', b'DSD ', 28, 92 + len(audio), 0) + form +
                                struct.pack('<4sQ', b'data', 12 + len(audio)) + audio)
for name, fields in (('a.ape', {'Album': 'Old', 'Title': 'ape', 'Artist': 'Me'}),
                     ('a.dsf', {'TALB': mutagen.id3.TALB(text='Old'), 'TIT2': mutagen.id3.TIT2(text='dsf')})):
    file = mutagen.File('music/' + name)
    file.add_tags()
    file.tags.update(fields)
    file.save()
END)");
    open();
    rows().addPicture({FrontCoverType, {}, files.Read("old.png")});
    ASSERT_EQ(apply().describeFailures(), L"");
    // A checksum of the decoded sound, taken before and after the edits, shows that writing tags
    // leaves the audio alone.
    const std::string decode = "for f in music/*; do ffmpeg -v error -i $f -map 0:a -f md5 -; done";
    const std::string audio = files.Run(decode);
    // The expected listing is the present one with album and cover exchanged, so that any other
    // change to a tag shows up as a difference.
    const std::string expected =
        files.Run("/usr/bin/python3 witness.py | sed 's/Old/New/; s/old.png/new.png/'");
    // Eight files with one album and one cover each make 16 lines. Without this check, tags
    // missing from the start would be missing from the expected text, too.
    EXPECT_EQ(files.Run("/usr/bin/python3 witness.py | grep -c 'Old\\|old.png'"), "16\n");

    type(L"Album", "New");
    rows().clearPictures();
    rows().addPicture({FrontCoverType, {}, files.Read("new.png")});
    ASSERT_EQ(apply().describeFailures(), L"");
    EXPECT_EQ(files.Run("/usr/bin/python3 witness.py"), expected);

    type(L"Lyrics", "one; two\nthree");
    type(L"Artist", "C; D");
    type(L"Rating", "8");
    ASSERT_EQ(apply().describeFailures(), L"");
    EXPECT_EQ(rows().entryAt(rows().findEntry(L"Lyrics"))->displayValue(), L"one; two\nthree");
    // Several values of a field are joined by a carriage return in the model.
    EXPECT_EQ(rows().findValue(L"Artist"), L"C\rD");
    EXPECT_EQ(rows().findValue(L"Rating"), L"8");
    EXPECT_EQ(files.Run(decode), audio);
}

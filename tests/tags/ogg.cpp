/*
 * Tests reading and writing tags in Ogg files against files made and checked by other programs.
 * The tests build awkward inputs, such as chained, multiplexed, damaged or trailed files, then
 * write through an XFile opened for update and read the tag back through a new one. Hashes of the
 * copied packets show whether the streams survived. Failures arrive as exceptions whose text is
 * compared, and the file must then have its old bytes.
 */
#include "support/child.h"
#include "tag_files.h"
#include "tags/vorbis/mapping.h"
#include "tags/vorbis/ogg_pages.h"
#include "tags/vorbis/opus_gain.h"

static NTag OneField(const wchar_t *name, const XStr &value)
{
    NTag tag;
    tag.Add(name, value);
    return tag;
}

// Moves the first page of audio into the last header page, as a few programs write it.
static void JoinHeadersAndAudio(const TagFiles &files, const std::string &name, const std::string &joined)
{
    XFile file;
    EXPECT_TRUE(file.OpenRead(files.Path(name)));
    OggReader reader(file);
    OggPage page;
    XMem out, segments, body;
    // Next returns an empty result at the end of the file. Page 0 is copied, pages 1 and 2 are
    // collected and written as one, and the later pages are copied with new numbers.
    for (uint32_t number = 0; !reader.Next(page).empty(); number++) {
        ASSERT_FALSE(page.IsEmpty());
        if (number == 1 || number == 2) {
            segments.insert(segments.end(), page.Segments().begin(), page.Segments().end());
            body.insert(body.end(), page.Body().begin(), page.Body().end());
        }
        // The joined page takes the granule position of page 2, because the last packet that ends
        // in it is audio. Its sequence number is 1, the place of the first page it replaces.
        if (number == 2)
            OggPage::Append(out, 0, page.Granule(), page.Serial(), 1, segments, body);
        // Two pages became one, so later numbers move down: page 3 becomes 2. A gap would look
        // like a lost page to other programs.
        if (number > 2)
            page.SetSequence(number - 1);
        if (number == 0 || number > 2)
            out.insert(out.end(), page.Bytes().begin(), page.Bytes().end());
    }
    files.Write(joined, out);
}

TEST(OggTags, KeepOtherStreams)
{
    const TagFiles files(1);
    files.Run("cat song.ogg song.opus song.ogg > chained.ogg");
    files.Run("ffmpeg -v error -i song.opus -i song.ogg -map 0 -map 1 -c copy -f ogg multiplexed.ogg");
    JoinHeadersAndAudio(files, "song.ogg", "joined.ogg");
    // The numbers printed by seq follow the last page as plain text that belongs to no Ogg page.
    files.Run("{ cat song.ogg; seq 300; } > trailed.ogg");
    for (const std::string file : {"chained.ogg", "multiplexed.ogg", "joined.ogg", "trailed.ogg"}) {
        const auto streams = [&] {
            // The packets are hashed without decoding, one hash per stream, so a change in any
            // stream of the file shows up.
            return files.Run("ffmpeg -v quiet -i " + file + " -map 0 -c copy -f streamhash -");
        };
        const std::string before = streams();
        const auto size = files.Read(file).size();
        // An Ogg page holds at most 255 * 255 = 65025 bytes, so the long title forces the headers
        // onto more pages and the following pages need new numbers. The short title then shrinks
        // them again in the same file.
        for (const size_t length : {100000, 5}) {
            XFile writer;
            EXPECT_TRUE(writer.OpenUpdateMedia(files.Path(file)));
            WriteOggTags(writer, OggCodec::Vorbis, OneField(L"Title", std::wstring(length, L'x')));
            EXPECT_TRUE(writer.Close());
            NTag tag;
            XFile reader;
            EXPECT_TRUE(reader.OpenRead(files.Path(file)));
            ReadOggTags(reader, OggCodec::Vorbis, tag);
            EXPECT_EQ(tag.GetValue(L"Title").Length(), static_cast<int64_t>(length)) << file;
            EXPECT_EQ(streams(), before) << file;
            EXPECT_EQ(files.Run("oggz-validate " + file), "") << file;
        }
        // The space of the long title must be given back: after the second round the file may be
        // less than 100 bytes larger than it was before the first.
        EXPECT_LT(files.Read(file).size(), size + 100) << file;
    }
}

// Each decoder plays the stream of its own codec, wherever that is in the file.
TEST(OggTags, AreThoseOfThePreferredCodec)
{
    const TagFiles files(0.1);
    // Each result is named after the file whose stream comes first, so both orders of the codecs
    // are covered.
    files.Run("vorbiscomment -w -t TITLE=Vorbis song.ogg; opusenc --quiet --title Opus song.wav song.opus;"
              "for order in 'song.ogg song.opus' 'song.opus song.ogg'; do set -- $order;"
              "ffmpeg -v error -i $1 -i $2 -map 0 -map 1 -c copy -f ogg $1.both; done");
    for (const char *file : {"song.ogg.both", "song.opus.both"})
        for (const auto &[codec, title] :
             {std::pair(OggCodec::Vorbis, L"Vorbis"), {OggCodec::Opus, L"Opus"}}) {
            const auto read = [&, codec = codec] {
                XFile reader;
                NTag tag;
                EXPECT_TRUE(reader.OpenRead(files.Path(file)));
                ReadOggTags(reader, codec, tag);
                // The two values are joined to check both at once: the artist is empty before the
                // write, and afterwards the title must still be there beside it.
                return tag.GetValue(L"Title") + tag.GetValue(L"Artist");
            };
            EXPECT_EQ(read(), title) << file;
            XFile writer;
            EXPECT_TRUE(writer.OpenUpdateMedia(files.Path(file)));
            WriteOggTags(writer, codec, OneField(L"Artist", title));
            EXPECT_TRUE(writer.Close());
            EXPECT_EQ(read(), XStr(title) + title) << file;
        }
}

TEST(OggTags, ReportWhatIsWrongWithAFile)
{
    const TagFiles files(0.1);
    // The inputs fail at different stages: no Ogg page at all, no bytes, an end inside the
    // headers, and a sound Ogg file with a codec other than Vorbis.
    files.Run("head -c 45056 /dev/zero > zeros; : > empty; head -c 2000 song.ogg > cut; flac --silent --ogg "
              "song.wav -o song.oga");
    for (const auto &[file, reason] : {std::pair("zeros", "Input is not an Ogg bitstream."),
                                       {"empty", "Input truncated or empty."},
                                       {"cut", "EOF before end of vorbis headers."},
                                       {"song.oga", "Ogg bitstream does not contain vorbis data."}}) {
        const XMem before = files.Read(file);
        XFile writer;
        EXPECT_TRUE(writer.OpenUpdateMedia(files.Path(file)));
        try {
            WriteOggTags(writer, OggCodec::Vorbis, OneField(L"Title", L"x"));
            // Reached only if the write did not throw, which is a failure for each of these files.
            ADD_FAILURE() << file;
        } catch (const std::runtime_error &error) {
            EXPECT_STREQ(error.what(), reason) << file;
        }
        EXPECT_EQ(files.Read(file), before) << file;
    }
}

TEST(OggTags, SayWhyTheyCannotBeSaved)
{
    const TagFiles files(0.1);
    const XMem before = files.Read("song.opus");
    // The limit is set in a child process so that it does not hold for the tests that follow. It
    // equals the present size, so the file cannot grow by the 100000 characters of the title. The
    // child reports success only if the expected error was thrown.
    EXPECT_TRUE(RunInChild([&] {
        LimitFileSize(before.size());
        XFile writer;
        if (!writer.OpenUpdateMedia(files.Path("song.opus")))
            return false;
        try {
            WriteOggTags(writer, OggCodec::Opus, OneField(L"Title", std::wstring(100000, L'x')));
            return false;
        } catch (const std::runtime_error &error) {
            return std::string_view(error.what()).ends_with("not changed: File too large (errno:27)");
        }
    }));
    EXPECT_EQ(files.Read("song.opus"), before);
}

/*
 * Gives the tests of tags their songs and one interface to the tag formats. TagFiles encodes a
 * sine tone in a folder of its own and runs the programs that check the results. TagFormat offers
 * reading, merging and removal: formats with an Open function work on a BaseTag object, the Ogg
 * formats on an open XFile. The edit operations turn exceptions into a result of false through
 * Try, so a test needs just one check.
 */
#pragma once

#include "core/files/paths.h"
#include "support/folders.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "tags/ape/apev2.h"
#include "tags/id3/id3v1.h"
#include "tags/id3/id3v2.h"
#include "tags/vorbis/ogg_tags.h"

#include <functional>

// Creates short songs in all formats with tags, and a cover. Other programs verify the results.
class TagFiles : public SettingsFolder
{
public:
    explicit TagFiles(double seconds = 3)
    {
        Run("sox -n -r 48000 -c 2 -b 16 song.wav synth " + std::to_string(seconds) + " sine 440");
        Run("convert rose: -strip cover.png");   // without the date
        // The fixed serial numbers replace random ones and differ between the two Ogg files.
        Run("lame --quiet -b 320 song.wav song.mp3 && oggenc -Q -s 1 -q 9 song.wav &&"
            "opusenc --quiet --serial 2 --bitrate 256 song.wav song.opus");
    }

    XStr Path(const std::string &name) const { return PathFromOS(*this / name); }

    std::string Witness(const std::string &arguments) const
    {
        // SOURCE_FOLDER is a string literal that the compiler joins with its neighbours. The
        // single quotes keep a path with blanks in one piece.
        return Run("/usr/bin/python3 '" SOURCE_FOLDER "/tests/tags/witness.py' " + arguments);
    }
    // Returns a hash of the unchanged audio packets. For MP3 files it is a hash of the decoded audio, because
    // ffmpeg would read an APE tag as a packet.
    std::string AudioHash(const std::string &name) const
    {
        if (name.ends_with(".mp3"))
            return Run("mpg123 -q -s " + name + " | md5sum");
        // Only audio streams are mapped, so a cover that ffmpeg shows as a video stream does not
        // change the hash.
        return Run("ffmpeg -v quiet -i " + name + " -map 0:a -c copy -f streamhash -");
    }

    // Long enough to need several Ogg pages. In UTF-8 a line has 20 bytes and its digits: 10000 *
    // 20 + 38890 digits + 9999 line ends = 248889 bytes, the size that the round trip test
    // expects.
    static XStr Lyrics()
    {
        XStr text;
        for (int line = 0; line < 10000; line++)
            text += XStr::Printf(L"%sСтрока %d 歌詞", line ? L"\n" : L"", line);
        return text;
    }
};

// Only a std::runtime_error, and what derives from it, counts as a failed edit. Other exceptions
// pass through and fail the test.
inline bool Try(const std::function<void()> &edit)
{
    try {
        edit();
        return true;
    } catch (const std::runtime_error &) {
        return false;
    }
}

// A tag format and the operations for it.
struct TagFormat {
    std::string Name;
    std::string File;
    std::string WitnessKind;
    std::function<std::unique_ptr<BaseTag>(const XStr &path)> Open;   // null for Ogg files

    // The Ogg branch asks for Vorbis even for song.opus. The codec is a preference between
    // streams, and that file has only its Opus stream to offer.
    bool Read(const XStr &path, NTag &tag) const
    {
        if (Open)
            return Open(path)->Read(tag, false);
        XFile file;
        return file.OpenRead(path) && Try([&] { ReadOggTags(file, OggCodec::Vorbis, tag); });
    }
    bool Merge(const XStr &path, const NTag &tag) const
    {
        return Open ? EditTag(path, [&](BaseTag &own) { return own.Merge(tag); })
                    : Edit(path, [&](XFile &file) { WriteOggTags(file, OggCodec::Vorbis, tag); });
    }
    bool RemoveFields(const XStr &path, const XStrList &names) const
    {
        return Open ? EditTag(path, [&](BaseTag &own) { return own.RemoveFields(names); })
                    : Edit(path, [&](XFile &file) { RemoveOggTags(file, OggCodec::Vorbis, names); });
    }
    bool Remove(const XStr &path) const
    {
        // An empty list of names stands for the whole tag here, whereas RemoveFields passes the
        // names to remove.
        return Open ? EditTag(path, [](BaseTag &own) { return own.Remove(); })
                    : Edit(path, [](XFile &file) { RemoveOggTags(file, OggCodec::Vorbis, {}); });
    }

private:
    bool EditTag(const XStr &path, const std::function<bool(BaseTag &)> &edit) const
    {
        bool succeeded = false;
        // An edit can fail in two ways, by an exception or by returning false, and both have to
        // give false. The tag object lives until the edit has returned.
        return Try([&] { succeeded = edit(*Open(path)); }) && succeeded;
    }
    static bool Edit(const XStr &path, const std::function<void(XFile &)> &edit)
    {
        XFile file;
        // The order matters: the file is closed explicitly only after an edit without an
        // exception, and an error on closing makes the whole operation fail.
        return file.OpenUpdateMedia(path) && Try([&] { edit(file); }) && file.Close();
    }
};

inline std::vector<TagFormat> AllTagFormats()
{
    const auto id3v2 = [](const wchar_t *option) {
        // The option is captured by value, because the inner function is stored in a TagFormat and
        // outlives the call that made it. Each call opens a new tag object, so no state passes
        // from one operation to the next.
        return [option](const XStr &path) {
            auto tag = std::make_unique<TagID3v2>(path, true);
            tag->MaxPadding = 1024;
            tag->SetOption(option);
            return tag;
        };
    };
    // The names are also the keys of the expected results in the round trip test, so a new format
    // needs an entry there. An empty Open selects the Ogg functions.
    return {
        {"ID3v2.3", "song.mp3", "3", id3v2(L"")},
        {"ID3v2.4", "song.mp3", "4", id3v2(L"ID3v2WriteV24")},
        {"APEv2", "song.mp3", "ape", [](const XStr &path) { return std::make_unique<TagAPEv2>(path, true); }},
        {"Ogg Vorbis", "song.ogg", "ogg", {}},
        {"Opus", "song.opus", "ogg", {}},
    };
}

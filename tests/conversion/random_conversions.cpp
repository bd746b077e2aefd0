// Random conversions of files whose names can conflict. No music may be lost, and no file may be replaced
// without the user's consent.

#include "conversion/file_name_check.h"
#include "conversion/run.h"
#include "core/files/files.h"
#include "engine/module_lookup.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

#include <cstring>
#include <random>

namespace fs = std::filesystem;

namespace
{

// Must not exceed 32: song 31 has the sample value 32000, and the next one would no longer fit
// into 16 bits.
constexpr int SongCount = 5;
// All samples of a song have this value, so that the song can be recognised in every output.
constexpr int SampleOf(int song)
{
    // Gives 1000 for song 0 and 5000 for song 4. FindSong divides by 1000 to get the song back, so
    // the values must be whole thousands above 0, because 0 stands for no music.
    return 1000 * (song + 1);
}

// A file as ReadFiles found it. Bytes shows whether it was changed, Song whether its music still
// exists under another name or in another format.
struct File {
    std::string Bytes;
    int Song = -1;   // -1: no music
};
using Files = std::map<std::string, File>;

// Each run fills the folders in and out, converts with random settings and compares the files
// before and after. CreateFiles sets sources_, PickOutput sets deletesSources_ and Run sets
// replaceable_. CheckFiles derives from these three which changes are allowed, so all of them must
// belong to the same run.
class RandomConversions : public testing::Test
{
protected:
    RandomConversions()
    {
        files_.Run("mkdir songs");
        // Without -D, sox could add dither, and FindSong would no longer find the exact value. The
        // length of 1.2 s lies between the 1000 ms of the split and the 2000 ms of the longer
        // trim.
        for (int song = 0; song < SongCount; ++song)
            files_.Run("sox -D -r 8000 -n -b 16 -c 2 songs/" + std::to_string(song) +
                       ".wav trim 0 1.2 dcshift " + std::to_string(SampleOf(song) / 32768.0) +
                       " && cd songs && sox -D " + std::to_string(song) + ".wav " + std::to_string(song) +
                       ".flac && sox -D " + std::to_string(song) + ".wav " + std::to_string(song) + ".aiff");
    }

    template <class Value>
    Value Pick(std::initializer_list<Value> values)
    {
        // The list must not be empty, because the remainder would then divide by zero. A value
        // that is listed twice, such as "Song", is picked twice as often.
        return values.begin()[random_() % values.size()];
    }
    bool Chance(int percent) { return static_cast<int>(random_() % 100) < percent; }

    void CreateFiles();
    ZKTMultiEncEntry PickOutput();
    Files ReadFiles() const;
    void Run(int number);
    void CheckFiles(const Files &before, const Files &after);

    const SettingsFolder files_;
    std::mt19937 random_{20};   // a fixed seed, so that all test runs are equal
    std::vector<SourceToConvert> sources_;
    std::set<std::string> replaceable_;   // files that the user agreed to replace
    bool deletesSources_ = false;
};

void RandomConversions::CreateFiles()
{
    files_.Run("rm -rf in out && mkdir in out");
    sources_.clear();
    for (int song = 0; song < SongCount; ++song) {
        const std::string extension = Pick({".wav", ".flac", ".aiff"});
        const std::string name =
            Pick({"Song", "Song", "SONG", "Song-001", "Song (2)", "Song_Ch1"}) + extension;
        const fs::path path = files_ / (Pick({"in/", "in/", "out/"}) + name);
        // An earlier song already has this name, so this song is left out of the run.
        if (fs::exists(path))
            continue;
        fs::copy_file(files_ / ("songs/" + std::to_string(song) + extension), path);
        // The other songs are no sources. They lie beside the outputs, and without consent they
        // must keep their bytes.
        if (Chance(70))
            sources_.push_back({QXConvertSource::withURL(PathFromOS(path.native()))});
    }
    // None of these becomes a source, so CheckFiles accepts a change to them only if the user
    // agreed to it. The test for existence keeps echo from overwriting a song.
    for (const char *name :
         {"in/Playlist.m3u", "out/Song.wav", "in/Song-002.flac", "in/Song.wvc", "in/folder.jpg"})
        if (Chance(40) && !fs::exists(files_ / name))
            files_.Run("echo old > '" + std::string(name) + "'");
}

ZKTMultiEncEntry RandomConversions::PickOutput()
{
    ZKTMultiEncEntry output;
    output.encoder = Pick({L"Wave", L"FLAC", L"AIFF", L"[Length Split]", L"[Channel Split]"});
    if (output.encoder.StartsWith(L"["))
        output.encoderArgsV2.strArgs = L"-encoder=FLAC -lengthms=1000";
    output.fileNaming = ZKTFileNaming::namingSameFolder();
    // A common folder lets sources from different folders compete for the same output name, and
    // lets outputs meet the files that already are in out.
    if (Chance(40))
        output.fileNaming =
            ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files_ / "out")));
    const ChainEffect effects[] = {{L"Delete Source File", L""},
                                   {L"Trim", L"-lengthms=2000"},   // removes all audio
                                   {L"Trim", L"-lengthms=300"},
                                   {L"Playlist Writer", L""},
                                   {L"Folder.jpg Preserve", L""},
                                   {L"Audio CD - Silence Track Deletion", L""},
                                   {L"Move Destination File on Error", L""}};
    for (const ChainEffect &effect : effects)
        if (Chance(25))
            output.dspEffects.push_back(effect);
    // The loop keeps the order of the array, so if the deletion was picked at all, it is the first
    // effect.
    deletesSources_ = !output.dspEffects.empty() && output.dspEffects[0] == effects[0];
    return output;
}

// Returns -1 if the file contains no music.
int FindSong(const XStr &path)
{
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    STQxAudioBlock block;
    int16_t sample = 0;
    if (LoadDecoderForFile(path, decoder, {}) && decoder.Open(request) && decoder.DecodeBlock(block) &&
        block.Length >= sizeof sample)
        std::memcpy(&sample, block.Data, sizeof sample);
    // If a step above fails, sample is still 0 and the result is 0 / 1000 - 1 = -1. A sample of
    // 3000 gives song 2.
    return sample / 1000 - 1;
}

Files RandomConversions::ReadFiles() const
{
    Files found;
    for (const fs::directory_entry &file : fs::recursive_directory_iterator(files_ / "")) {
        const std::string name = fs::relative(file.path(), files_ / "");
        // The songs folder must be left out. Its originals are always there, so CheckFiles would
        // never miss any music.
        if (!file.is_regular_file() || !(name.starts_with("in/") || name.starts_with("out/")))
            continue;
        const XMem bytes = files_.Read(name);
        found[name] = {{bytes.begin(), bytes.end()}, FindSong(PathFromOS(file.path().native()))};
    }
    return found;
}

void RandomConversions::CheckFiles(const Files &before, const Files &after)
{
    std::set<int> songsLeft;
    for (const auto &[name, file] : after) {
        // Any file in either folder counts, whatever its name or format. If in/Song.wav is
        // deleted, an output that decodes to the same song is enough.
        songsLeft.insert(file.Song);
        EXPECT_EQ(name.find(".tmp"), std::string::npos) << name;
    }
    for (const auto &[name, file] : before) {
        const std::string path = files_ / name;
        const bool isSource = std::ranges::any_of(sources_, [&](const SourceToConvert &source) {
            return PathToOS(source.source2.urlPerceived()) == path;
        });
        const auto now = after.find(name);
        EXPECT_TRUE(!isSource || songsLeft.contains(file.Song)) << "the music of " << name << " is gone";
        const bool mayBeDeleted = isSource && deletesSources_;
        const bool isUnchanged = now != after.end() && now->second.Bytes == file.Bytes;
        // Consent covers new contents only. A file that may be replaced must still exist
        // afterwards, unless it is a source and the run deletes its sources.
        const bool isReplaced = now != after.end() && replaceable_.contains(name);
        EXPECT_TRUE(isUnchanged || isReplaced || mayBeDeleted) << name << " has changed or is gone";
    }
}

void RandomConversions::Run(int number)
{
    CreateFiles();
    const ZKTMultiEncEntry output = PickOutput();
    SCOPED_TRACE(
        XStr::Printf(L"run %d: %s, %s", number, output.encoder, WriteDSPChain(output.dspEffects)).ToUTF8());
    ZKTCheckFilenamesState names = CheckFileNames(sources_, {output});
    const bool overwrites = Chance(60);
    replaceable_.clear();
    for (ZKTCheckFileNamesEntry &entry : names.entries) {
        // Without consent to overwrite, only the entries whose destination is still free are
        // converted.
        entry.checked = overwrites || !names.alreadyExists.contains(entry.destination);
        // The name is stored relative to the folder, because CheckFiles looks it up with the names
        // from ReadFiles.
        if (entry.checked && names.alreadyExists.contains(entry.destination))
            replaceable_.insert(fs::relative(PathToOS(entry.destination), files_ / ""));
    }
    // Another program creates a file there after the user was asked.
    if (!names.entries.empty() && Chance(20) && !FileExists(names.entries[0].destination))
        files_.Run("echo new > '" + PathToOS(names.entries[0].destination) + "'");
    // Must follow the creation of the foreign file. Only then does the snapshot contain that file,
    // and CheckFiles notices if the run replaces it.
    const Files before = ReadFiles();
    ConversionRun run(names.takeSpec(), 2);
    // A cancelled run has to pass the same checks, so it may leave neither .tmp files nor damaged
    // sources.
    if (Chance(15))
        run.Cancel();
    run.Wait();
    XStrList errors;
    for (const ConversionRun::Log &log : run.GetLogs())
        errors.Append(log.Errors);
    SCOPED_TRACE("errors: " + errors.Join(L"; ").ToUTF8());
    CheckFiles(before, ReadFiles());
}

}   // namespace

TEST_F(RandomConversions, LoseNoFiles)
{
    // The runs share one random generator, so a run can be repeated only together with those
    // before it. The loop ends at the first failure.
    for (int number = 0; number < 40 && !HasFailure(); ++number)
        Run(number);
}

// Compares the time for reading the tags of many files in the disk cache with that of python3-mutagen. Both
// run in turn on the same files, so that other programs slow down both. The tags are read by the decoders, as
// in the application's list of files.

#include "apps/shared/modules.h"
#include "core/files/paths.h"
#include "core/freed_memory.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "engine/module_lookup.h"
#include "median.h"
#include "tags/tag.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include <unistd.h>

namespace
{

// The file count must match the 200 copies that MakeSongsScript makes of each song. One timing
// covers 200 * 10 = 2,000 reads.
constexpr int FileCount = 200, PassCount = 10;

// Makes three variants of each format: 0.2 seconds, two minutes, and two minutes with a cover.
// Comparing them shows what the length and the picture cost. The copies get names such as
// 1-short.mp3, which both readers build from the number and the song. The shell expands the
// patterns of the last loop once, before the first copy exists, so copies aren't copied again.
constexpr char MakeSongsScript[] = R"(
sox -n -r 44100 -c 2 -b 16 -R short.wav synth 0.2 pinknoise vol 0.5
sox -n -r 44100 -c 2 -b 16 -R long.wav synth 120 pinknoise vol 0.5
convert -seed 1 -size 400x400 plasma: -quality 90 cover.jpg
for length in short long; do
    lame --quiet -b 192 $length.wav $length.mp3
    oggenc -Q -q 6 $length.wav
    opusenc --quiet --bitrate 192 $length.wav $length.opus
done
for kind in mp3 ogg opus; do cp long.$kind cover.$kind; done
/usr/bin/python3 - <<'EOF'
import base64, mutagen, mutagen.flac, mutagen.id3
fields = {"title": "A Song of Some Length", "artist": "Somebody and the Others", "album": "The Album",
          "albumartist": "Somebody", "date": "1999", "tracknumber": "3", "discnumber": "1", "genre": "Rock",
          "composer": "Somebody Else", "replaygain_track_gain": "-7.10 dB"}
cover = open("cover.jpg", "rb").read()
for kind in "mp3", "ogg", "opus":
    for name in "short", "long", "cover":
        file = mutagen.File(f"{name}.{kind}", easy=True)
        for field, value in fields.items():
            file[field] = value
        file.save()
        if name == "cover":
            file = mutagen.File(f"{name}.{kind}")
            if kind == "mp3":
                file.tags.add(mutagen.id3.APIC(3, "image/jpeg", 3, "", cover))
            else:
                picture = mutagen.flac.Picture()
                picture.type, picture.mime, picture.data = 3, "image/jpeg", cover
                file["metadata_block_picture"] = base64.b64encode(picture.write()).decode()
            file.save()
EOF
for song in *.mp3 *.ogg *.opus; do
    for number in $(seq 200); do cp $song $number-$song; done
done
)";

// A format string for snprintf, which fills in the song, the file count and the pass count. Any
// other percent sign in the script would have to be doubled. The clock starts after the imports,
// so the start of Python isn't counted.
constexpr char MutagenScript[] = R"(/usr/bin/python3 - %s %d %d <<'EOF'
import mutagen, sys, time
song, files, passes = sys.argv[1], int(sys.argv[2]), int(sys.argv[3])
start = time.process_time()
for _ in range(passes):
    for number in range(1, files + 1):
        mutagen.File(f"{number}-{song}")
print(time.process_time() - start)
EOF
)";

// Counts the processor time of this process, like time.process_time() in the script, so that the
// two results can be compared. Time spent waiting isn't included.
double ProcessorSeconds()
{
    return static_cast<double>(clock()) / CLOCKS_PER_SEC;
}

// Opens the file with a decoder, asking for the tags. If a step fails, the later ones are skipped
// and the tag stays empty, which TimeOurs notices by the missing year.
NTag ReadTags(const std::string &name)
{
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = PathFromOS(name);
    request.Flags = STDecoderOpenRequest::IDTags;
    NTag tag;
    if (LoadDecoderForFile(request.FileName, decoder, {}) && decoder.Open(request) && decoder.Close())
        tag.FromRaw(request.TagData);
    return tag;
}

double TimeOurs(const std::string &song)
{
    const double start = ProcessorSeconds();
    // Each result is checked against the date that MakeSongsScript wrote. Otherwise a reader that
    // fails early would look fast.
    for (int pass = 0; pass < PassCount; pass++)
        for (int number = 1; number <= FileCount; number++)
            if (ReadTags(std::to_string(number) + "-" + song).GetValue(L"Year") != L"1999")
                exit(1);
    return ProcessorSeconds() - start;
}

double TimeTheirs(const std::string &song)
{
    char command[2000];
    snprintf(command, sizeof command, MutagenScript, song.c_str(), FileCount, PassCount);
    FILE *const pipe = popen(command, "r");
    double seconds = 0;
    // The number must be read before pclose, which waits for the script and returns its exit
    // status. A script that fails after printing is thus noticed, too.
    if (fscanf(pipe, "%lf", &seconds) != 1 || pclose(pipe) != 0)
        exit(1);
    return seconds;
}

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = SharedModules();
    return tables;
}

int main(int argc, char **argv)
{
    // Only songs whose name contains this word are measured: "opus" selects three, "cover.mp3"
    // one. Without an argument the word is empty, which every name contains.
    const std::string word = argc > 1 ? argv[1] : "";
    KeepFreedMemory();   // like the list of files
    char folder[] = "/tmp/vellumsong-bench-XXXXXX";
    // The script and both readers use relative names, so the folder must be entered before any of
    // them runs.
    if (!mkdtemp(folder) || chdir(folder) != 0 || system(MakeSongsScript) != 0)
        return 1;
    XRegistry::SetFileLocation(PathFromOS(folder + std::string("/settings.json")), true);
    XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());
    printf("%-12s %8s %11s %7s\n", "", "ours", "theirs", "times");
    for (const char *kind : {"mp3", "ogg", "opus"})
        for (const char *length : {"short", "long", "cover"}) {
            const std::string song = std::string(length) + "." + kind;
            if (song.find(word) == song.npos)
                continue;
            std::vector<double> ours, theirs, ratios;
            for (int round = 0; round < 5; round++) {
                ours.push_back(TimeOurs(song));
                theirs.push_back(TimeTheirs(song));
                // Each ratio compares two timings taken directly after one another. The median of
                // these ratios is printed, which may differ a little from the ratio of the two
                // medians.
                ratios.push_back(theirs.back() / ours.back());
            }
            // Converts the seconds of one timing to microseconds per file, here a factor of 1e6 /
            // 2,000 = 500: a timing of 0.1 s means 50 us.
            constexpr double perFile = 1e6 / (FileCount * PassCount);
            printf("%-12s %5.0f us %8.0f us %7.1f\n", song.c_str(), Median(ours) * perFile,
                   Median(theirs) * perFile, Median(ratios));
            fflush(stdout);
        }
    return system((std::string("rm -rf ") + folder).c_str());
}

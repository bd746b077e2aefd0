// Compares the time of conversions, including the start of the worker, with that of the usual program for the
// same format. Both run in turn on the same files, so that other programs slow down both.
// bench-conversions [WORD] runs only the comparisons whose names contain the word.

#include "median.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace
{

// One row of the table. Both commands run in the same folder and read the files that
// MakeInputScript creates.
struct Comparison {
    const char *Name;
    const char *Ours;   // the arguments after "-coreconverter -silent"
    const char *Theirs;
    double MaxRatio;   // maximum ratio of our time to theirs
    // Compares processor time instead of elapsed time, so that a program gains nothing by
    // spreading its work over several threads. The rows for effects use it.
    bool ByProcessorTime = false;
};

// Arguments with spaces are quoted because a shell splits these strings. Real outputs are named
// out.* or theirs.*, the patterns that Compare deletes before each round.
constexpr Comparison Comparisons[] = {
    {"WAV to WAV, cp", "-infile=in.wav -outfile=out.wav -convert_to=Wave", "cp in.wav theirs.wav", 2},
    {"FLAC encoding, flac -5", "-infile=in.wav -outfile=out.flac -convert_to=FLAC -compression-level-5",
     "flac -s -f -5 in.wav -o theirs.flac", 1.1},
    {"FLAC decoding, flac -d", "-infile=in.flac -outfile=out.wav -convert_to=Wave",
     "flac -s -f -d in.flac -o theirs.wav", 1.15},
    {"WavPack encoding, wavpack", "-infile=in.wav -outfile=out.wv -convert_to=WavPack",
     "wavpack -q -y in.wav -o theirs.wv", 1.1},
    {"WavPack decoding, wvunpack", "-infile=in.wv -outfile=out.wav -convert_to=Wave",
     "wvunpack -q -y in.wv -o theirs.wav", 1.15},
    {"MP3 encoding, lame", "-infile=in.wav -outfile=out.mp3 \"-convert_to=mp3 (Lame)\" -b=192",
     "lame --quiet -b 192 in.wav theirs.mp3", 1.1},
    {"MP3 decoding, ffmpeg", "-infile=in.mp3 -outfile=out.wav -convert_to=Wave",
     "ffmpeg -v error -y -i in.mp3 theirs.wav", 1},
    {"Vorbis encoding, oggenc", "-infile=in.wav -outfile=out.ogg \"-convert_to=Ogg Vorbis\"",
     "oggenc -Q in.wav -o theirs.ogg", 1.1},
    {"Opus encoding, opusenc", "-infile=in.wav -outfile=out.opus -convert_to=Opus",
     "opusenc --quiet in.wav theirs.opus", 1.1},
    {"Apple Lossless encoding, ffmpeg", "-infile=in.wav -outfile=out.m4a \"-convert_to=Apple Lossless\"",
     "ffmpeg -v error -y -i in.wav -c:a alac theirs.m4a", 1.15},
    {"AAC encoding, ffmpeg", "-infile=in.wav -outfile=out.m4a \"-convert_to=m4a FDK (AAC)\"",
     "ffmpeg -v error -y -i in.wav -c:a aac -b:a 128k theirs.m4a", 1.15},
    {"AAC decoding, ffmpeg", "-infile=in.m4a -outfile=out.wav -convert_to=Wave",
     "ffmpeg -v error -y -i in.m4a theirs.wav", 1.15},
    {"Monkey's Audio encoding, flac -5", "-infile=in.wav -outfile=out.ape \"-convert_to=Monkey's Audio\"",
     "flac -s -f -5 in.wav -o theirs.flac", 3},
    {"Monkey's Audio Extra High, flac -5",
     "-infile=in.wav -outfile=out.ape \"-convert_to=Monkey's Audio\" -c=4000",
     "flac -s -f -5 in.wav -o theirs.flac", 3},
    {"Monkey's Audio decoding, ffmpeg", "-infile=in.ape -outfile=out.wav -convert_to=Wave",
     "ffmpeg -v error -y -i in.ape theirs.wav", 1.15},
    {"DSD decoding, ffmpeg", "-infile=in.dsf -outfile=out.wav -convert_to=Wave",
     "ffmpeg -v error -y -i in.dsf -ar 96000 -c:a pcm_s24le theirs.wav", 2},
    {"Effect EBU R128, ffmpeg",
     "-infile=in.wav -outfile=x.IGNORE \"-convert_to=Test Conversion\" -dspeffect1=ReplayGain=",
     "ffmpeg -v error -i in.wav -af ebur128 -f null -", 0.6, true},
    {"Effect classic gain, ffmpeg",
     "-infile=in.wav -outfile=x.IGNORE \"-convert_to=Test Conversion\" -dspeffect1=ReplayGain=-nor128",
     "ffmpeg -v error -i in.wav -af replaygain -f null -", 1, true},
    {"Effect Lowpass, sox", "-infile=in.wav -outfile=out.wav -convert_to=Wave -dspeffect1=Lowpass=-freq=5000",
     "sox -D in.wav theirs.wav sinc -n 511 -5000", 1.5, true},
};

// Creates four minutes of stereo audio and derives from it the input of each decoding row, and
// also the short tiny.wav for the start-up test. The commands are joined with &&, so the first
// failure ends the script and main gives up. PROGRAM_FOLDER must be a string literal, because it
// is joined to its neighbors when compiling.
constexpr char MakeInputScript[] =
    "ffmpeg -v error -y -f lavfi -i 'anoisesrc=c=pink:r=44100:d=240:a=0.4:s=3,tremolo=f=3' "
    "-f lavfi -i 'sine=330:r=44100:d=240,vibrato' -filter_complex "
    "'[0][1]join=inputs=2:channel_layout=stereo,volume=0.7' "
    "-fflags +bitexact -c:a pcm_s16le in.wav && flac -s -f in.wav && wavpack -q -y in.wav && lame --quiet -b "
    "192 in.wav in.mp3 "
    "&& "
    "ffmpeg -v error -y -i in.wav -c:a aac -b:a 192k in.m4a && ffmpeg -v error -y -i in.wav -t 0.1 tiny.wav"
    " && " PROGRAM_FOLDER "/vellumsong-dsd -t wav - --no-glob in.dsf rate -v 2822400 sdm < in.wav"
    " && " PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -infile=in.wav -outfile=in.ape "
    "\"-convert_to=Monkey's Audio\"";

struct Measure {
    double WallSeconds;
    double ProcessorSeconds;
    // Linux reports this value in kilobytes. It is the peak of the largest single process, not a
    // sum over several.
    long PeakKilobytes;
};

// Runs one command in a child process and returns its cost. The command must be a single program:
// it is started with exec, so anything after a && would not run.
Measure Run(const std::string &command)
{
    const auto start = std::chrono::steady_clock::now();
    const pid_t child = fork();
    if (child == 0) {
        // The exec makes the shell replace itself with the program, so no shell stays in memory
        // beside it while it runs.
        execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
        // Reached only if the shell could not be started. _exit skips the exit handlers and
        // buffers copied from the parent, which would otherwise print pending text twice, and the
        // parent sees 127 as a failure.
        _exit(127);
    }
    int status = 0;
    rusage usage = {};
    // wait4 returns the usage of just this child, whereas getrusage would add up all children so
    // far.
    wait4(child, &status, 0, &usage);
    // The raw status is zero only after a normal exit with code 0, so this also catches a program
    // that was ended by a signal.
    if (status != 0) {
        fprintf(stderr, "failed: %s\n", command.c_str());
        exit(1);
    }
    const auto seconds = [](const timeval &time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return {std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
            seconds(usage.ru_utime) + seconds(usage.ru_stime), usage.ru_maxrss};
}

void Compare(const Comparison &comparison, const std::string &worker)
{
    // An odd number, so that the median is a real middle value, here the fourth of seven.
    constexpr int rounds = 7;
    std::vector<double> ours, theirs, ratios;
    long peak = 0;
    for (int round = 0; round < rounds; ++round) {
        // Existing files are removed first, because replacing them takes time.
        if (system("rm -f out.* theirs.*") != 0)
            exit(1);
        // The worker string ends with a space, so the arguments can be appended directly.
        const Measure our = Run(worker + comparison.Ours);
        const Measure their = Run(comparison.Theirs);
        // A pointer to a member picks the field once, so the lines below work the same for elapsed
        // and processor time.
        const auto seconds = comparison.ByProcessorTime ? &Measure::ProcessorSeconds : &Measure::WallSeconds;
        ours.push_back(our.*seconds);
        theirs.push_back(their.*seconds);
        // Dividing within a round cancels a slowdown that hits both programs: 2.2 s to 2.0 s and
        // 3.3 s to 3.0 s both give 1.10.
        ratios.push_back(our.*seconds / their.*seconds);
        // Keeps the highest peak of our runs only. The memory of the other program is not
        // reported.
        peak = std::max(peak, our.PeakKilobytes);
    }
    const double ratio = Median(ratios);
    // A ratio of 1.12 with a maximum of 1.1 prints SLOW, while a ratio equal to the maximum does
    // not. The mark does not change the exit status.
    printf("%-34s %8.3f s %8.3f s %7.2f  (%.2f)%s  %ld MB\n", comparison.Name, Median(ours), Median(theirs),
           ratio, comparison.MaxRatio, ratio > comparison.MaxRatio ? " SLOW" : "", peak / 1024);
}

}   // namespace

int main(int argc, char **argv)
{
    const char *word = argc > 1 ? argv[1] : "";
    char folder[] = "/tmp/vellumsong-bench-XXXXXX";
    if (!mkdtemp(folder) || chdir(folder) != 0 || system(MakeInputScript) != 0)
        return 1;
    // The workers started from here on inherit this, so they keep their data in the temporary
    // folder.
    setenv("_APPDATA_OVERRIDE", folder, 1);
    const std::string worker = PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent ";

    std::vector<double> small;
    // With so little audio, the cost is mostly that of starting the worker. The median of 31 runs
    // is converted from seconds to milliseconds, and the limit is only printed.
    for (int round = 0; round < 31; ++round)
        small.push_back(Run(worker + "-infile=tiny.wav -outfile=x.IGNORE \"-convert_to=Test Conversion\"")
                            .ProcessorSeconds);
    printf("A file of 0.1 seconds takes %.1f ms of processor time (15 allowed)\n\n", Median(small) * 1000);
    printf("%-34s %10s %10s %7s  allowed\n", "", "ours", "theirs", "ratio");
    // The search is case-sensitive: wav skips "WAV to WAV, cp" but selects the rows that name
    // wavpack. Without an argument, all rows run.
    for (const Comparison &comparison : Comparisons)
        if (strstr(comparison.Name, word))
            Compare(comparison, worker);
    return system((std::string("rm -rf ") + folder).c_str());
}

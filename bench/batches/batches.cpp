// Compares the conversion of 64 files on all processors with xargs and the usual command line programs. It
// also measures how much processor time the process needs that controls the workers. Both run in turn, so
// that other programs slow down both.

#include "apps/shared/start_up.h"
#include "conversion/run.h"
#include "core/settings/global_options.h"
#include "median.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

#include <sys/resource.h>
#include <unistd.h>

namespace
{

// One row of the table: the same job described once for our converter and once as a shell command.
struct Batch {
    const char *Name;
    const char *SourceExtension;   // the extension of the source files
    const wchar_t *Encoder;
    const wchar_t *Options;
    const char *Theirs;   // converts one file; $0 is its name without extension
};
constexpr Batch Batches[] = {
    {"FLAC to WAV, flac -d", ".flac", L"Wave", L"", "flac -s -f -d $0.flac -o theirs/$0.wav"},
    {"WAV to MP3, lame", ".wav", L"mp3 (Lame)", L"-b=192", "lame --quiet -b 192 $0.wav theirs/$0.mp3"},
    {"WAV to FLAC, flac -5", ".wav", L"FLAC", L"-compression-level-5",
     "flac -s -f -5 $0.wav -o theirs/$0.flac"},
};
// MakeInputScript spells out the same number in its seq command, so both must change together.
constexpr int FileCount = 64;

// Creates one minute of stereo audio, encodes it, and copies both files under the numbers 2 to 64.
// The names are relative, so main must change to the temporary folder first.
constexpr char MakeInputScript[] =
    "mkdir ours theirs && ffmpeg -v error -f lavfi -i 'anoisesrc=c=pink:r=44100:d=60:a=0.4:s=3,tremolo=f=3' "
    "-f lavfi -i 'sine=330:r=44100:d=60,vibrato' -filter_complex '[0][1]join=inputs=2:channel_layout=stereo,"
    "volume=0.7' -c:a pcm_s16le -bitexact 1.wav && flac -s 1.wav && "
    "for i in $(seq 2 64); do cp 1.wav $i.wav; cp 1.flac $i.flac; done";

// RUSAGE_CHILDREN includes only children that have ended and been waited for, so a difference of
// two readings is complete only when the workers in between are gone.
double ProcessorSeconds(int who)
{
    rusage usage = {};
    getrusage(who, &usage);
    const auto seconds = [](const timeval &time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

template <class Function>
double Measure(Function work)
{
    // Removes the earlier results and writes pending data to the disk before the clock starts, so
    // that one side does not pay for the output of the other.
    if (system("rm -f ours/* theirs/*; sync") != 0)
        exit(1);
    const auto start = std::chrono::steady_clock::now();
    // fprintf returns the number of characters written, here 7, so the process ends with a status
    // that reports failure.
    if (!work())
        exit(fprintf(stderr, "failed\n"));
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

bool Convert(const Batch &batch, const XStr &folder)
{
    QXConversionSpec spec;
    ZKTMultiEncEntry &output = spec.encoders.emplace_back();
    output.encoder = batch.Encoder;
    output.encoderArgsV2.strArgs = batch.Options;
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(folder + L"/ours"));
    for (int i = 1; i <= FileCount; ++i) {
        QXConversionEntry &entry = spec.entries.emplace_back();
        const XStr source = folder + L"/" + XStr::FromInt64(i) + PathFromOS(batch.SourceExtension);
        entry.convertFrom = QXConvertSource::withURL(source);
        // The target is derived from the name of the source and the extension of the encoder, so
        // this must come after the encoder and the naming have been set.
        entry.urlTo = output.fileNaming.fullPathForSource(source, nullptr, output.outputExtension()).value();
    }
    return ConversionRun(std::move(spec)).Wait();
}

void Compare(const Batch &batch, const XStr &folder)
{
    // xargs gives each shell one number, which becomes $0 because it is the first argument after
    // the script. For 7, the first batch decodes 7.flac to theirs/7.wav. The single quotes keep
    // the outer shell from replacing $0 itself.
    const std::string theirs = "seq " + std::to_string(FileCount) + " | xargs -P " +
                               std::to_string(QXGlobalOptions::numThreads()) + " -n 1 sh -c '" +
                               batch.Theirs + "'";
    std::vector<double> ourTimes, theirTimes, ratios, loads, shares;
    for (int round = 0; round < 5; ++round) {
        // The readings surround the two runs, so their order matters. With 1 s in this process, 49
        // s in our workers and 50 s for the other programs, the load is (1 + 49) / 50 = 1.00 and
        // the share of driving is 1 / 50, printed as 2.00 %.
        const double own = ProcessorSeconds(RUSAGE_SELF), workers = ProcessorSeconds(RUSAGE_CHILDREN);
        ourTimes.push_back(Measure([&] { return Convert(batch, folder); }));
        const double driving = ProcessorSeconds(RUSAGE_SELF) - own;
        const double before = ProcessorSeconds(RUSAGE_CHILDREN);
        theirTimes.push_back(Measure([&] { return system(theirs.c_str()) == 0; }));
        // The ratio is taken within each round, where both sides met similar conditions. The
        // printed median ratio can therefore differ from the quotient of the two median times.
        ratios.push_back(ourTimes.back() / theirTimes.back());
        loads.push_back((driving + before - workers) / (ProcessorSeconds(RUSAGE_CHILDREN) - before));
        shares.push_back(driving / (driving + before - workers));
    }
    printf("%-24s %8.2f s %8.2f s %7.2f %15.2f %8.2f %%\n", batch.Name, Median(ourTimes), Median(theirTimes),
           Median(ratios), Median(loads), Median(shares) * 100);
}

// Measures the overhead for each file, such as starting the worker and syncing the output to the disk.
void MeasureTinyFiles(const XStr &folder)
{
    constexpr size_t count = 1000;
    if (system("sox 1.wav tiny.flac trim 0 0.01") != 0)
        exit(1);
    QXConversionSpec spec;
    spec.encoders.emplace_back().encoder = L"Wave";
    for (size_t i = 0; i < count; ++i) {
        QXConversionEntry &entry = spec.entries.emplace_back();
        // All entries read the same tiny file, but each writes to a numbered file of its own.
        entry.convertFrom = QXConvertSource::withURL(folder + L"/tiny.flac");
        entry.urlTo = XStr::Printf(L"%s/ours/%u.wav", folder, i);
    }
    // Declared outside the function so that the run outlives the first measurement and its end can
    // be timed separately.
    std::optional<ConversionRun> run;
    const double before = ProcessorSeconds(RUSAGE_SELF);
    const double converting = Measure([&] {
        // Starts the run once and then checks every 10 ms, which limits the precision of the
        // result. Moving the specification is possible because Measure calls its function a single
        // time.
        for (run.emplace(std::move(spec)); run->GetProgress().FilesDone < count;)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return true;
    });
    const auto converted = std::chrono::steady_clock::now();
    // Waits for what remains after the last file was counted as done, which is reported as the
    // time for finishing.
    if (!run->Wait())
        exit(fprintf(stderr, "failed\n"));
    const std::chrono::duration<double> finishing = std::chrono::steady_clock::now() - converted;
    printf("%zu tiny files: %.2f s converting, %.2f s finishing; driving took %.2f s of processor time\n\n",
           count, converting, finishing.count(), ProcessorSeconds(RUSAGE_SELF) - before);
}

}   // namespace

int main(int argc, char **argv)
{
    char folder[] = "/tmp/vellumsong-bench-XXXXXX";
    // With this switch the process acts as a converter. The check must come first, or such a
    // process would create a folder and start the benchmark again.
    if (argc > 1 && !strcmp(argv[1], "-coreconverter"))
        return *RunWithoutWindow(argc, argv, ConverterIdentity);
    // The script and the commands of the batches use relative names, so the folder must be the
    // current one before they run.
    if (!mkdtemp(folder) || chdir(folder) != 0 || system(MakeInputScript) != 0)
        return 1;
    // Set before the first conversion, so that this process and the children that inherit its
    // environment use the temporary folder.
    setenv("_APPDATA_OVERRIDE", folder, 1);
    XRegistry::SetFileLocation(PathFromOS(folder) + L"/XRegistry", true);
    MeasureTinyFiles(PathFromOS(folder));
    // Output to a pipe or a file is buffered, so without this the first result would not show up
    // until later.
    fflush(stdout);
    // The limit of 3 % is for the reader. The program does not check it, and its exit status is
    // that of the final cleanup.
    printf("%-24s %10s %10s %7s %15s   driving (3 %% allowed)\n", "", "ours", "theirs", "ratio",
           "processor time");
    for (const Batch &batch : Batches)
        Compare(batch, PathFromOS(folder));
    return system((std::string("rm -rf ") + folder).c_str());
}

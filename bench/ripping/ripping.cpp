// Compares the time of a rip to FLAC on a simulated drive with the time that the drive needs to read the disc
// once. For a damaged disc, it is compared with cdparanoia.

#include "apps/shared/start_up.h"
#include "cdrip/disc/track_list.h"
#include "cdrip/drive/cdda.h"
#include "cdrip/rip_thread.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "core/threads/waits.h"
#include "support/simulated_drives.h"

#include <cstdio>

#include <sys/resource.h>
#include <unistd.h>

namespace
{

// The playing time of the disc follows from these two constants: at 75 frames per second, a track
// of 3 minutes has 13,500 frames and the disc has 27,000.
constexpr int TrackCount = 2;
constexpr int FramesPerTrack = 3 * 60 * CDFramesPerSecond;
constexpr char DriveOptions[] = "speed=48 seek_ms=80 cache_kb=1024";

// Reads the whole disc once in order, without encoding, as the reference for the burst and secure
// rips. The blocks of 100 frames fit exactly, 27,000 / 100 = 270 reads. With a total that isn't a
// multiple of 100, the last block would reach beyond the end of the disc.
double TimeReading()
{
    const KL::stopwatch watch;
    clCDDA drive("sr0");
    XMem audio(100 * CDBytesPerFrame);
    for (int frame = 0; frame < TrackCount * FramesPerTrack; frame += 100)
        drive.ReadFrames({frame, frame + 100}, audio.data());
    return watch.elapsed();
}

double TimeRip(uint32_t method, const XStr &folder)
{
    // The profile must be named before GetProfileKey is called, because the ripping method is
    // stored under the key of that profile.
    frmMain status;
    status._activeProfile = L"Benchmark";
    XRegistry::SetDWORD(method, L"RippingMethod", SettingsHive, status.GetProfileKey().c_str());
    const CDDATrackList::Pointer disc = CDDATrackList::initWithDrive(CDDADrive(SimulatedDrives::Name(0)));
    for (STCDTrack *track : disc->trackRecords()) {
        track->lstTrackEncoders = {{folder + L"/" + track->Name() + L".flac", L"FLAC"}};
        track->Status = TrackStatus::Queued;
    }
    // The watch starts after the track list was read and stops after Join, so it covers the whole
    // work of the rip thread but not the reading of the contents.
    const KL::stopwatch watch;
    clTrdRip rip;
    rip.Rip(disc->driveName(), disc->trackRecords(), disc->discRecord(), status);
    rip.Join();
    for (const auto &track : disc->tracks())
        if (track->ripInaccurate())
            printf("Track %d failed.\n", track->number());
    return watch.elapsed();
}

void PrintRow(const char *name, double ours, double reference)
{
    // The peak belongs to the whole process, so a row can't show less than the rows above it.
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    printf("%-40s %6.2f s %6.2f s %6.2f %6ld MB\n", name, ours, reference, ours / reference,
           usage.ru_maxrss / 1000);
    fflush(stdout);
}

}   // namespace

int main(int argc, char **argv)
{
    char folder[] = "/tmp/vellumsong-bench-XXXXXX";
    if (const std::optional<int> status = RunWithoutWindow(argc, argv, RipperIdentity))
        return *status;
    if (!mkdtemp(folder) || chdir(folder) != 0)
        return 1;
    setenv("_APPDATA_OVERRIDE", folder, 1);
    XRegistry::SetFileLocation(PathFromOS(folder) + L"/XRegistry", true);
    const SimulatedDrives drives;
    drives.Attach(0, DriveOptions);
    drives.Insert(0, {.Tracks = std::vector<SimulatedDisc::Track>(TrackCount, {FramesPerTrack})});

    printf("%-40s %8s %8s %6s %9s\n", "", "ours", "against", "ratio", "peak");
    const double reading = TimeReading();
    PrintRow("Burst, reading once (1.05 allowed)", TimeRip(0, PathFromOS(folder)), reading);
    PrintRow("Secure, reading once (2.3 allowed)", TimeRip(1, PathFromOS(folder)), reading);

    // The two ranges have 25 frames each. The first lies in track 1, the second in track 2, which
    // begins after 13,500 frames.
    drives.Attach(0, DriveOptions + std::string(" unstable=5000-5025,20000-20025"));
    const double repairing = TimeRip(1, PathFromOS(folder));
    const KL::stopwatch watch;
    if (system((drives.ShellPrefix() + "cdparanoia -q -d /dev/sr0 -r 1- theirs.raw").c_str()) != 0)
        return 1;
    PrintRow("Secure with 50 bad frames, cdparanoia", repairing, watch.elapsed());
    return system((std::string("rm -rf ") + folder).c_str());
}

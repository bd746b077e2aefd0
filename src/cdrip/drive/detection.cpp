#include "cdrip/drive/detection.h"

#include "cdrip/drive/drives.h"
#include "cdrip/drive/tables.h"

#include <algorithm>

namespace
{

// Calls the probe with the drive and the range of the audio on its disc.
template <class Probe>
DriveDetection Detect(const XStr &driveName, Probe probe)
{
    DriveDetection result;
    try {
        clCDDA drive(CDDADrive(driveName).node());
        if (const STMetaCDTOCs tocs = ReadTablesOfContents(drive); tocs.Valid) {
            const std::vector<FrameRange> tracks = AudioTrackRanges(tocs);
            if (probe(drive, FrameRange{tracks.front().Start, tracks.back().End}, result))
                return result;
        }
    } catch (const RipError &) {
    }
    return {.ErrorMessage = L"Unable to read CD drive, audio cd in drive?"};
}

}   // namespace

DriveDetection DetectC2(const XStr &driveName, const DetectionProgress &progress)
{
    return Detect(driveName, [&](clCDDA &drive, FrameRange audio, DriveDetection &result) {
        constexpr int32_t step = 24;
        XMem samples(step * CDBytesPerFrame);
        int reported = -1;
        for (int32_t start = audio.Start; start < audio.End && !result.ReportsC2; start += step) {
            if (const int percent = (start - audio.Start) * 100 / audio.Count(); percent != reported)
                progress(reported = percent);
            bool flags[step] = {};
            const auto status =
                drive.ReadFrames({start, std::min(start + step, audio.End)}, samples.data(), flags);
            result.ReportsC2 = status == clCDDA::ReadStatus::Done && std::ranges::count(flags, true) > 0;
        }
        progress(100);
        return true;
    });
}

// Reads increasing amounts of audio, and checks each time whether the first frame is still cached.
DriveDetection DetectCache(const XStr &driveName, const DetectionProgress &progress)
{
    return Detect(driveName, [&](clCDDA &drive, FrameRange audio, DriveDetection &result) {
        constexpr int32_t smallest = 16 * 1024, steps = 10;
        XMem samples;
        for (int32_t step = 0; step < steps; ++step) {
            progress(step * 100 / steps);
            const int32_t bytes = smallest << step, frames = bytes / CDBytesPerFrame;
            if (frames > audio.Count())
                break;
            samples.resize(bytes);
            if (drive.ReadFrames({audio.Start, audio.Start + frames}, samples.data()) !=
                clCDDA::ReadStatus::Done)
                return false;
            if (drive.IsCached(audio.Start))
                result.CacheBytes = bytes;
        }
        progress(100);
        return true;
    });
}

/*
 * Finds out what an optical drive can do by reading the audio disc in it. Detect opens the drive,
 * reads its tables of contents and hands a probe the span from the first audio track to the last;
 * DetectC2 and DetectCache supply the probes. The C2 probe walks through the disc in small steps,
 * while the cache probe measures one part of it and moves on to another part if a read fails.
 */
#include "cdrip/drive/detection.h"

#include "cdrip/drive/drives.h"
#include "cdrip/drive/tables.h"

#include <algorithm>
#include <optional>

namespace
{

constexpr int32_t SmallestCache = 16 * 1024, CacheSteps = 10;

// Calls the probe with the drive and the range of the audio on its disc.
template <class Probe>
DriveDetection Detect(const XStr &driveName, Probe probe)
{
    DriveDetection result;
    try {
        clCDDA drive(CDDADrive(driveName).node());
        if (const STMetaCDTOCs tocs = ReadTablesOfContents(drive); tocs.Valid) {
            // A Valid result lists at least one audio track, so front() and back() exist.
            const std::vector<FrameRange> tracks = AudioTrackRanges(tocs);
            probe(drive, FrameRange{tracks.front().Start, tracks.back().End}, result);
            return result;
        }
    } catch (const RipError &) {
    }
    // A RipError from the probe ends up here too. This is a fresh result, so what the probe had
    // found is dropped.
    return {.ErrorMessage = L"Unable to read CD drive, audio cd in drive?"};
}

// Reads increasing amounts of audio, and checks each time whether the first frame is still cached. Returns
// the size of the cache, or nothing if a part of the audio can't be read.
std::optional<int32_t> MeasureCache(clCDDA &drive, FrameRange audio, const DetectionProgress &progress)
{
    int32_t cacheBytes = 0;
    XMem samples;
    for (int32_t step = 0; step < CacheSteps; ++step) {
        progress(step * 100 / CacheSteps);
        // The sizes double from 16 KiB to 16 KiB << 9 = 8 MiB. With 2352 bytes per frame, the
        // first step reads 6 frames.
        const int32_t bytes = SmallestCache << step, frames = bytes / CDBytesPerFrame;
        if (frames > audio.Count())
            break;
        samples.resize(bytes);
        if (drive.ReadFrames({audio.Start, audio.Start + frames}, samples.data()) != clCDDA::ReadStatus::Done)
            return std::nullopt;
        // A miss does not end the loop, so the largest amount that left the first frame cached
        // wins.
        if (drive.IsCached(audio.Start))
            cacheBytes = bytes;
    }
    progress(100);
    return cacheBytes;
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
            // A failed read proves nothing about C2, so its flags are ignored and the scan goes
            // on.
            result.ReportsC2 = status == clCDDA::ReadStatus::Done && std::ranges::count(flags, true) > 0;
        }
        progress(100);
    });
}

DriveDetection DetectCache(const XStr &driveName, const DetectionProgress &progress)
{
    return Detect(driveName, [&](clCDDA &drive, FrameRange audio, DriveDetection &result) {
        // A scratched disc can have enough audio elsewhere.
        constexpr int32_t maxParts = 8;
        const int32_t needed = std::min((SmallestCache << (CacheSteps - 1)) / CDBytesPerFrame, audio.Count());
        // With 100000 frames of audio, needed is 3566 and the parts start 12500 frames apart,
        // which gives 8 tries. With 16000 frames, they start 3566 apart and 4 fit.
        const int32_t distance = std::max(needed, audio.Count() / maxParts);
        for (int32_t start = audio.Start; start + needed <= audio.End; start += distance)
            if (const std::optional<int32_t> size = MeasureCache(drive, {start, start + needed}, progress)) {
                result.CacheBytes = *size;
                return;
            }
        result.ErrorMessage = L"The audio on this disc can't be read without errors, so the cache can't be "
                              L"measured. Insert an audio CD without scratches.";
    });
}

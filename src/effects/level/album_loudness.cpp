/*
 * Gathers the measurements of an album's tracks in files on disk, where separate processes can add
 * to them, and turns them into one gain and peak. EBU R128 tracks append their block energies to
 * one file, while classic tracks are merged into a histogram of fixed size in another. Both ways
 * of adding read, change and write back under the same named mutex, so that no worker overwrites
 * the track of another.
 */
#include "effects/level/album_loudness.h"

#include "audio/loudness/ebu_r128.h"
#include "core/files/file.h"
#include "core/process/process_mutex.h"
#include "engine/batch_files.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr wchar_t MutexName[] = L"QxAccessAlbGain";

// In the file, the block energies of all tracks follow this header.
struct R128Header {
    double Peak = 0;
    double Target = 0;
};

struct ClassicAlbum {
    GainHistogram Histogram = {};
    double Peak = 0;
};

// If the file is new, the record stays unchanged.
template <class Record>
bool OpenAndRead(XFile &file, const XStr &path, Record &record)
{
    return file.OpenAlways(path) && (file.GetSize() == 0 || file.ReadAt(0, &record, sizeof record));
}

}   // namespace

AlbumLoudness::AlbumLoudness(uint32_t batchId, const XStr &key)
    : r128Path_(BatchFileFor(batchId, L"R128", key)), classicPath_(BatchFileFor(batchId, L"RPGain", key))
{
}

bool AlbumLoudness::AddTrack(const std::vector<double> &blockEnergies, double target, double peak) const
{
    XProcessMutex mutex(MutexName);
    const XProcessMutex::Guard guard(mutex);
    XFile file;
    R128Header header;
    if (!guard.IsHeld() || !OpenAndRead(file, r128Path_, header))
        return false;
    // The peak is the highest so far, while the target is that of the track added last. The header
    // must be written before the energies, since in a new file they would otherwise start at
    // offset 0, where the header belongs.
    header = {std::max(header.Peak, peak), target};
    return file.WriteAt(0, &header, sizeof header) &&
           file.WriteAt(file.GetSize(), blockEnergies.data(), blockEnergies.size() * sizeof(double)) &&
           file.Close();
}

bool AlbumLoudness::AddTrack(const GainHistogram &histogram, double peak) const
{
    XProcessMutex mutex(MutexName);
    const XProcessMutex::Guard guard(mutex);
    XFile file;
    ClassicAlbum album;
    if (!guard.IsHeld() || !OpenAndRead(file, classicPath_, album))
        return false;
    AddGainHistograms(album.Histogram, histogram);
    album.Peak = std::max(album.Peak, peak);
    return file.WriteAt(0, &album, sizeof album) && file.Close();
}

bool AlbumLoudness::Read(std::optional<Result> &result) const
{
    XFile file;
    if (file.OpenRead(r128Path_)) {
        R128Header header;
        if (!file.ReadExactly(&header, sizeof header))
            return false;
        // The header takes 16 bytes, so a file of 816 bytes holds 100 energies.
        std::vector<double> blocks((static_cast<size_t>(file.GetSize()) - sizeof header) / sizeof(double));
        if (!file.ReadExactly(blocks.data(), blocks.size() * sizeof(double)))
            return false;
        if (const double gain = clEBUR128::GainFromBlocks(blocks, header.Target); !std::isnan(gain))
            result = Result{gain, header.Peak};
        return true;
    }
    ClassicAlbum album;
    // Only a missing R128 file leads on to the classic one. After any other error the album may
    // have R128 tracks, so the call fails.
    if (errno != ENOENT || !file.OpenRead(classicPath_) || !file.ReadExactly(&album, sizeof album))
        return false;
    if (album.Peak > 0)
        result = Result{ReplayGainHistogramGain(album.Histogram), album.Peak};
    return true;
}

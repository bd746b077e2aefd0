// Measures the instant lookup, which runs on the main thread, and saving a disc with a full cache of 200 MB.
// The argument sets another number of discs in the cache.

#include "core/application.h"
#include "core/files/files.h"
#include "core/settings/settings.h"
#include "core/threads/waits.h"
#include "metadata/cache.h"
#include "metadata/lookup.h"
#include "support/lookup_server.h"

#include <algorithm>
#include <cstdio>
#include <ctime>

#include <malloc.h>

constexpr int FullCacheDiscs = 267;

static DiscRecord NumberedDisc(uint32_t number, uint32_t trackCount)
{
    std::vector<uint32_t> addresses;
    for (uint32_t track = 0; track <= trackCount; ++track)
        addresses.push_back(track * (3000 + number));
    return MakeDisc(addresses);
}

static bool SaveDisc(uint32_t number, uint32_t trackCount)
{
    NTag tag;
    for (const wchar_t *name : {L"Title", L"Artist", L"Album", L"Album Artist", L"Genre", L"Label", L"MBID"})
        tag.Add(name, L"A value of an ordinary length");
    DiscMetadata metadata;
    metadata.Candidates.MusicBrainzMeta = metadata.Candidates.FreedbMeta = TrackTags(trackCount, tag);
    static XMem cover = MakePicture(1000, 1000);
    cover.resize(730'000);
    tag.AddAlbumArt(3, {}, cover);
    metadata.Tracks.assign(trackCount, tag);
    return SaveCachedMetadata(NumberedDisc(number, trackCount), metadata);
}

// Most of the time is needed to allocate memory for each track's copy of the cover. The free memory of the
// process is therefore released before every lookup, so that all lookups are as slow as the first one.
static bool TimeLookups(uint32_t trackCount)
{
    if (!SaveDisc(0, trackCount))
        return false;
    const DiscRecord disc = NumberedDisc(0, trackCount);
    std::vector<double> elapsed, processor;
    for (int run = 0; run < 21; ++run) {
        malloc_trim(0);
        DiscMetadata found;
        const KL::stopwatch watch;
        const std::clock_t start = std::clock();
        if (!clMetaData::Lookup(disc, {.Instant = true}, found).WasFromCache)
            return false;
        processor.push_back(static_cast<double>(std::clock() - start) * 1000 / CLOCKS_PER_SEC);
        elapsed.push_back(watch.elapsed() * 1000);
    }
    std::ranges::sort(elapsed);
    std::ranges::sort(processor);
    std::printf(
        "instant lookup of %u tracks: median %.1f ms, slowest %.1f ms; processor time: median %.1f ms\n",
        trackCount, elapsed[elapsed.size() / 2], elapsed.back(), processor[processor.size() / 2]);
    return true;
}

int main(int argc, char **argv)
{
    const ZKTGlobals temporaryFolder;
    const XStr folder = GetKnownFolder(KnownFolder::Temporary);
    setenv("_APPDATA_OVERRIDE", PathToOS(folder).c_str(), true);
    XRegistry::SetFileLocation(AppendPathComponent(folder, L"XRegistry"), true);
    SetAppFolder(L"Ripper", true);

    const int discCount = argc > 1 ? atoi(argv[1]) : FullCacheDiscs;
    KL::stopwatch watch;
    for (int number = 1; number <= discCount; ++number) {
        watch.start();
        if (!SaveDisc(static_cast<uint32_t>(number), 15))
            return 1;
    }
    std::printf("cache of %.0f MB: saving %.0f ms\n",
                static_cast<double>(GetFileSize(GetMetaCachePath())) / 1e6, watch.elapsed() * 1000);
    return TimeLookups(15) && TimeLookups(30) && TimeLookups(99) ? 0 : 1;
}

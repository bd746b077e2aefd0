// How long the instant lookup, which runs on the main thread, takes with a full cache of 200 MB; and how long
// saving a disc takes then.

#include "core/application.h"
#include "core/files/files.h"
#include "core/settings/settings.h"
#include "core/threads/waits.h"
#include "metadata/cache.h"
#include "metadata/lookup.h"
#include "support/lookup_server.h"

#include <algorithm>
#include <cstdio>

constexpr uint32_t TrackCount = 15, DiscCount = 267;

static DiscRecord NumberedDisc(uint32_t number)
{
    std::vector<uint32_t> addresses;
    for (uint32_t track = 0; track <= TrackCount; ++track)
        addresses.push_back(track * (15000 + number));
    return MakeDisc(addresses);
}

int main()
{
    const ZKTGlobals temporaryFolder;
    const XStr folder = GetKnownFolder(KnownFolder::Temporary);
    setenv("_APPDATA_OVERRIDE", PathToOS(folder).c_str(), true);
    XRegistry::SetFileLocation(AppendPathComponent(folder, L"XRegistry"), true);
    SetAppFolder(L"Ripper", true);

    NTag tag;
    for (const wchar_t *name : {L"Title", L"Artist", L"Album", L"Album Artist", L"Genre", L"Label", L"MBID"})
        tag.Add(name, L"A value of an ordinary length");
    DiscMetadata metadata;
    metadata.Candidates.MusicBrainzMeta = metadata.Candidates.FreedbMeta = TrackTags(TrackCount, tag);
    XMem cover = MakePicture(1000, 1000);
    cover.resize(730'000);
    tag.AddAlbumArt(3, {}, cover);
    metadata.Tracks.assign(TrackCount, tag);

    KL::stopwatch watch;
    for (uint32_t number = 0; number < DiscCount; ++number) {
        watch.start();
        if (!SaveCachedMetadata(NumberedDisc(number), metadata))
            return 1;
    }
    std::printf("cache of %.0f MB: saving %.0f ms\n",
                static_cast<double>(GetFileSize(GetMetaCachePath())) / 1e6, watch.elapsed() * 1000);

    std::vector<double> times;
    for (uint32_t number = DiscCount - 101; number < DiscCount; ++number) {
        const DiscRecord disc = NumberedDisc(number);
        DiscMetadata found;
        watch.start();
        if (!clMetaData::Lookup(disc, {.Instant = true}, found).WasFromCache)
            return 1;
        times.push_back(watch.elapsed() * 1000);
    }
    std::ranges::sort(times);
    std::printf("instant lookup: median %.1f ms, slowest %.1f ms\n", times[times.size() / 2], times.back());
}

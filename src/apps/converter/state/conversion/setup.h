#pragma once

#include "conversion/config.h"
#include "conversion/file_info_cache.h"
#include "conversion/file_name_check.h"

// One source of a conversion that is being set up.
struct ZKTPreConvertEntry {
    QXConvertSource source2;
    bool checked = true;
    std::optional<XStr> destinationUser = {};   // typed in the place of the sub path that the naming gives
};

// A conversion before it starts: its sources, what is known of them, and the profiles to choose from.
class ConversionSetup
{
public:
    // With the name of a batch profile, the converter settings that are kept for it.
    explicit ConversionSetup(std::vector<QXConvertSource> sources, const XStr &batchProfile = {});

    std::vector<ZKTPreConvertEntry> entries;
    ZKTConfig config;

    QXFileInfoCache &infoCache() const { return *infoCache_; }   // in the order of the entries
    ZKTMultiEncEntry &output() const { return config.activeProfile()->output; }
    XStrList inputExtensions() const;   // each once, without its dot
    size_t checkedCount() const;
    void reloadConfig() { config = ZKTConfig(batchProfile_); }
    void forgetTypedDestinations();
    std::vector<SourceToName> checkedSources() const;

private:
    const XStr batchProfile_;
    std::shared_ptr<QXFileInfoCache> infoCache_;
};

// What lies beside the audio in an album's folder, such as pictures and logs, is left out; without any audio
// everything stays.
XStrList withoutCompanions(const XStrList &locations);
std::vector<QXConvertSource> sourcesFromLocations(const XStrList &locations);

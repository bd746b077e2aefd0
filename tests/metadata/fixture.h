/*
 * Gives the lookup and cache tests a settings folder, a local server, and a disc with its
 * metadata. Lookup works on these members, so what one call finds is the input of the next unless
 * the test resets metadata.
 */
#pragma once

#include "core/application.h"
#include "metadata/lookup.h"
#include "support/lookup_server.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

class LookupTest : public testing::Test
{
protected:
    LookupTest() { SetAppFolder(L"Ripper", true); }

    MetaLookupResult Lookup(MetaLookupSpec spec = {}, const MetaLookupStatus &status = {},
                            const XEvent *abort = nullptr)
    {
        spec.ProfileKey = profile;
        // Keeps tags that a test has set and adds empty ones, so a test can fill in just the first
        // track.
        metadata.Tracks.resize(disc.Tracks.size());
        return clMetaData::Lookup(disc, spec, metadata, status, abort);
    }

    XStr Field(size_t index, const wchar_t *name) const { return metadata.Tracks.at(index).GetValue(name); }
    void SetInProfile(const wchar_t *name, uint32_t value)
    {
        XRegistry::SetDWORD(value, name, SettingsHive, profile.c_str());
    }

    // Declared first, so that the settings exist before the server and the profile are created and
    // are removed after them.
    SettingsFolder folder;
    LookupServer server;
    const XStr profile = BuildSettingsKeyPath(L"\\Profile");
    DiscRecord disc = MakeDisc({0, 15000, 30000, 48000});
    DiscMetadata metadata;
};

// Returns a response to READ TOC format 5 with these texts by pack type.
XMem MakeCDText(const std::vector<std::pair<uint8_t, std::string>> &texts);

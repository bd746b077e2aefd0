/*
 * Builds a six-track disc and the settings it is shown with afresh for each test, and gives tests
 * helpers that read or write one tag field of all tracks as a single string.
 */
#pragma once

#include "apps/ripper/state/shown_disc.h"
#include "core/application.h"
#include "support/environment.h"
#include "support/lookup_server.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"

#include <gmock/gmock.h>

// Shows a disc that is not in any drive, with the default profile.
class ShownDiscTest : public testing::Test
{
protected:
    ShownDiscTest()
    {
        SetAppFolder(L"Ripper", true);
        disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60000, 75000, 90000}));
    }
    ~ShownDiscTest() override { closeAllWindows(); }

    // The last address is the end of the disc and not a track, so seven addresses give six tracks.
    static CDDATrackList::Pointer makeDisc(const std::vector<uint32_t> &addresses,
                                           const std::vector<int> &dataTracks = {})
    {
        return std::make_shared<CDDATrackList>(CDDADrive(L"sr0 [A - B]"),
                                               MakeDisc(addresses, dataTracks).TOCs);
    }

    // The values of all tracks, separated by "|".
    XStr values(const wchar_t *field) const
    {
        XStrList all;
        for (const STCDTrack *track : disc.trackList()->trackRecords())
            all.Add(track->MetaData.GetValue(field));
        return all.Join(L"|");
    }
    void setValues(const wchar_t *field, const wchar_t *joined)
    {
        // Values go to the tracks from the first on. A shorter list leaves the rest alone: "Mine"
        // changes track 1 only.
        disc.editTags([&](TrackTags &tags) {
            for (size_t index = 0; const XStr &value : XStrList(joined, L"|"))
                tags[index++].SetValue(field, value);
        });
    }

    // The order matters: home needs folder, and disc is built from settings.
    SettingsFolder folder;
    EnvironmentChange home{"HOME", (folder / "home").c_str()};
    ProfileSettings settings;
    ShownDisc disc{settings};
};

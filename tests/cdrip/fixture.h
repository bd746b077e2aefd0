#pragma once

#include "cdrip/disc/track_list.h"
#include "cdrip/rip_settings.h"
#include "cdrip/rip_thread.h"
#include "core/files/folders.h"
#include "support/eventually.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/simulated_drives.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using enum TrackStatus;
using enum RippingMethod;

// Starts and follows a rip in the way a window does.
class Ripper
{
public:
    // Reads the disc, and sets the output "N.flac" in this folder for each track.
    Ripper(int drive, const std::string &folder);

    STCDTrack &Track(size_t place) const { return Disc->tracks()[place]->theTrack; }
    // Sets the earlier rip of the track's first output, whose file is unchanged since.
    void SetEarlierRip(size_t place, const XStr &result, const RippedAudio &audio = {}) const
    {
        STTrackEncoder &output = Track(place).lstTrackEncoders[0];
        output.EarlierResult = result;
        output.EarlierAudio = audio;
        output.IsEarlierFileUnchanged = true;
    }
    void Start();
    bool Finish();   // false when the rip was aborted
    bool Run()
    {
        Start();
        return Finish();
    }

    std::vector<TrackStatus> Statuses() const;
    std::string Result(size_t place) const
    {
        return Track(place).MetaData.GetValue(L"CorrivexResult").ToUTF8();
    }
    std::string Errors() const;   // lines such as "Track 2: text"
    std::string Information() const;

    CDDATrackList::Pointer Disc;
    frmMain Status;
    clTrdRip Thread;

private:
    std::atomic<bool> aborted_ = false;
};

class RipTest : public testing::Test
{
protected:
    RipTest();

    static void SetProfile(const wchar_t *name, uint32_t value);
    static void SetProfile(const wchar_t *name, const XStr &value);
    static void SetMethod(RippingMethod method)
    {
        SetProfile(L"RippingMethod", static_cast<uint32_t>(method));
    }
    static void SetDrive(const wchar_t *name, uint32_t value);
    static CDDATrackList::Pointer ReadDisc();   // reads the disc in drive 0

    void Insert(const std::string &driveOptions = {});
    XStr Path(const std::string &name) const { return PathFromOS(folder / name); }
    XMem Decode(const std::string &name) const;   // uses the program flac
    bool HoldsTrack(const std::string &name, size_t track) const
    {
        return Decode(name) == disc.TrackAudio(track);
    }
    std::string List() const { return folder.Run("mkdir -p out; ls -A out | xargs -d '\\n' -r echo -n"); }
    std::string ReadLog() const;

    SettingsFolder folder;
    const std::string out = folder / "out/";
    SimulatedDrives drives;
    SimulatedDisc disc;

private:
    XTempFolderScope temporaryFolder_{L"rip.test", true};   // the dot must not be taken for an extension's
};

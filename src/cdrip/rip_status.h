#pragma once

#include "core/text/string_list.h"

#include <atomic>
#include <map>
#include <mutex>

// An entry of the status log: the messages about one output of a track, or about reading it for all of them.
struct STErrorInfo {
    enum Kinds : uint32_t { Plain = 0, Accurate = 2, Inaccurate = 3, Secure = 5, SecureWithWarning = 6 };

    XStr Title;              // the names of the encoders or of a further pass
    XFileName Source;        // "Track 3", or the path of a file
    XFileName Destination;   // the final name of the output; empty if there are several
    XStrList Lines;
    uint32_t Kind = Plain;
    bool HasOtherName = false;      // the output, since another file had its name
    bool WasSkipped = false;        // the track, by the user
    bool KeptEarlierFile = false;   // as in STTrackEncoder
    XStr WhyUnverified = {};        // if Corrivex could not confirm the tracks, and nothing else did
    XStrList Outputs = {};          // if there are several; the window adds them
};

XStr GetRipperProfileKey(std::wstring_view profileName);   // under SettingsHive

// The state of a rip, shared between its threads and the window: the status text, and the entries of the
// status log. The names are historical: a form (frm) once held all this.
class frmMain
{
public:
    // Set by the window before a rip.
    std::atomic<uint64_t> m_currentDiscUnique = 0;   // for the naming variables "unique" and "discunique"
    XStr _activeProfile;

    XStr GetProfileKey() const { return GetRipperProfileKey(_activeProfile); }
    void ClearStatus();   // clears the profile and both lists

    // The text to show while no track is being read.
    void SetStatusMessage(XStr text);
    XStr GetStatusMessage() const;

    // Adds the entries to the two lists, ordered by number and index. Entries without lines are ignored. If
    // there is an entry about the same output, it gets the lines.
    void AddErrorInfo(STErrorInfo error, STErrorInfo information, uint64_t number, uint64_t index);
    void RemoveInformation(uint64_t number);
    std::vector<STErrorInfo> GetErrors() const;
    std::vector<STErrorInfo> GetInformation() const;

private:
    using Entries = std::multimap<uint64_t, STErrorInfo>;
    static void Add(Entries &entries, uint64_t key, STErrorInfo entry);
    std::vector<STErrorInfo> CopyErrorInfoMap(const Entries &entries) const;

    mutable std::mutex AccessErrInfo;   // guards the status text and both lists
    XStr _ripStatusMsg;
    Entries lstErrors;
    Entries lstInfo;
};

#pragma once

#include "cdrip/disc/track.h"
#include "cdrip/encoding/rip_folders.h"
#include "cdrip/encoding/rip_journal.h"
#include "cdrip/rip_settings.h"
#include "cdrip/rip_status.h"
#include "core/debug_log.h"
#include "core/report.h"
#include "metadata/disc_record.h"
#include "platform/volumes.h"

#include <set>

// What all parts of one rip share.
struct RipContext {
    const CDDADrive Drive;
    const STMetaCDTOCs TOCs;
    const XStr BarCode;                      // as DiscRecord::UPC
    const std::vector<STCDTrack *> Tracks;   // all of the disc
    const std::vector<STCDTrack *> Queue;    // those that are ripped
    frmMain &Status;
    const XStr QuitEvent;              // the name of the event that is set when the rip is cancelled
    const std::set<XStr> NewFolders;   // those of the outputs that did not exist before the rip
    const RipSettings Settings = RipSettings::Load(Status.GetProfileKey(), Drive);
    const XDebugLogFile DebugLog = {};
    const MountedVolumes Volumes = {};

    mutable RipJournal Journal{Volumes, TOCs, BarCode};   // used on the rip thread only
    mutable RipFolders Folders = {};                      // used on the rip thread only
    mutable std::set<XStr> CoversWritten = {};            // paths; used on the rip thread only

    // For messages about the whole rip, which are listed after those of the tracks.
    void AddError(STErrorInfo error, STErrorInfo information = {}) const
    {
        Status.AddErrorInfo(std::move(error), std::move(information), 1000000, 0);
    }
    void Debug(const XStr &line) const { StdReportDebug(line, {.hFileDebug = DebugLog.Descriptor()}); }
};

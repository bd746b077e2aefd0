#pragma once

#include "apps/ripper/state/tracks/track_info.h"
#include "ui/models/item_roles.h"

#include <QMetaType>
#include <QString>

// The content of a cell in the column "Rip Status": a row of icons with text, or a progress bar.
struct RipStatus {
    enum class Icon { None, Accurate, OtherPressing, Secure, Warning, Error, Insecure, Unknown, Queued };
    struct Mark {
        Icon icon;
        QString text;
        Tone tone = Tone::Normal;
        bool isCount = false;   // the text is before the icon
    };
    struct Bar {
        QString text;
        int percent = 0;
        std::optional<int> marker = {};    // position at which bad frames are being read again, in percent
        std::optional<Tone> border = {};   // colour of a border that indicates read problems
    };

    std::vector<Mark> marks = {};
    std::optional<Bar> bar = {};
    QString description = {};   // the same as a sentence, for the tooltip and for screen readers
};
Q_DECLARE_METATYPE(RipStatus)

RipStatus describeTrackStatus(const TrackInfo &track);
RipStatus describeDiscStatus(const std::vector<TrackInfo> &tracks,
                             CVStatus inDatabase);   // for the row of totals

#pragma once

#include "tags/id3/frames.h"

#include <map>

// Converts ID3v2 frames to fields, each with one or more values, and back.

struct NoCaseLess {
    using is_transparent = void;
    bool operator()(std::wstring_view a, std::wstring_view b) const
    {
        return XStr::Compare(a, b, 0, true) < 0;
    }
};
using ID3FieldMap = std::map<XStr, std::vector<XStr>, NoCaseLess>;

struct ID3FieldOptions {
    id3parser::textEncoding Encoding = id3parser::textEncoding::Latin1;
    bool KeepsUnknownEncodings = false;   // for texts of an ID3v1 tag that may not be Windows-1252
    // Version 2.3 has a frame for the year, and others for the day and the time. Some programs write a
    // complete date to the first one.
    bool WholeDateInYear = false;
    bool StrictYear = false;        // write texts that are no date to a frame of their own
    bool OrchestraInTPE2 = false;   // TPE2 contains the orchestra instead of the album artist
    bool StyleInTIT1 = false;       // TIT1 contains the style instead of the grouping
    // Set by ReadFields and WriteFields: players that write GRP1 use it for the grouping, and TIT1 for the
    // work.
    bool WorkInTIT1 = false;
};

ID3FieldMap ReadFields(std::span<const id3parser::frame> frames, int version, const ID3FieldOptions &options);

// Writes the frames of the changed fields. All other frames are kept unchanged, including those without a
// field.
void WriteFields(id3parser::tag &parsed, const ID3FieldMap &fields, const ID3FieldOptions &options);

#pragma once

#include "tags/id3/frames.h"

#include <map>

// What the frames of an ID3v2 tag mean: fields with one or more values, and back.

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
    bool StrictYear = false;        // version 2.3 parts a date into year and day instead of writing it whole
    bool OrchestraInTPE2 = false;   // instead of the album artist
    bool StyleInTIT1 = false;       // instead of the content group
};

ID3FieldMap ReadFields(std::span<const id3parser::frame> frames, int version, const ID3FieldOptions &options);

// Writes the frames of the fields that changed. All other frames stay byte for byte, those that carry no
// field among them.
void WriteFields(id3parser::tag &tag, const ID3FieldMap &fields, const ID3FieldOptions &options);

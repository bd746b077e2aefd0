#pragma once

#include "audio/wave_format.h"
#include "core/text/string_list.h"

// What "encoder.txt" in an encoder's folder among the resources says of the program that does its work.
class CLIDescription
{
public:
    explicit CLIDescription(const XStr &encoder);

    XStr Folder;
    XStr Extension;   // of the program's output
    XStr Program;     // a path, or a name to look for
    // Words in brackets, each with its values on the lines behind it, and the markup of the settings.
    XStrList Lines;

    bool Has(const wchar_t *directive) const { return Lines.Find(directive, true); }
    // Up to that many lines behind the first such directive; none when there are not enough.
    XStrList ValuesOf(const wchar_t *directive, size_t count) const;

    // Brings a format within what the program takes.
    void Limit(XWaveFormat &format) const;
    // In bits per second: that of the first text in the table of sizes that the command line holds.
    int64_t BitRateOf(const XStr &command) const;
};

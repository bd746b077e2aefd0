#pragma once

#include "audio/wave_format.h"
#include "core/text/string_list.h"

// The description of an encoder that runs a program, from "encoder.txt" in the encoder's resource folder.
class CLIDescription
{
public:
    explicit CLIDescription(const XStr &encoder);

    XStr Folder;
    XStr Extension;   // of the program's output
    XStr Program;     // a path, or a name to be searched
    // Directives in brackets, each followed by lines with its values, and the markup of the settings page.
    XStrList Lines;

    XStr Path() const;   // of "encoder.txt"
    bool Has(const wchar_t *directive) const { return Lines.Find(directive, true); }
    // Returns this number of lines after the first such directive, or none if there are fewer.
    XStrList ValuesOf(const wchar_t *directive, size_t count) const;

    // Changes the format to one that the program supports.
    void Limit(XWaveFormat &format) const;
    // Returns bits per second, from the first entry in the table of sizes whose text the command line
    // contains.
    int64_t BitRateOf(const XStr &command) const;
};

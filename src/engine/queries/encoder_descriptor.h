#pragma once

#include "engine/module_lookup.h"
#include "engine/queries/media_file_info.h"

#include <map>

// An encoder that users can choose. The list is made once from the modules' properties; its entries stay
// valid until the program ends.
struct QXEncoderDesc {
    XStr name;
    XStr formatExtension;   // with its dot
    bool outputsFiles = false;
    bool isSpecialPurpose = false;           // its name stands in square brackets
    bool disableConvertToFolder = false;     // no folder can be chosen for its output
    bool disableSameFolder = false;          // nor the folder of the source
    bool ignoresEffects = false;             // it decodes no audio
    XStrList restrictInputExtensions = {};   // see acceptsInputExtensions; so far, no encoder sets it

    static constexpr std::wstring_view strMultiEncoder = L"[Multi Encoder]";
    bool isMultiEncoder() const { return name == strMultiEncoder; }
    // Returns whether restrictInputExtensions contains all of them, ignoring case. An empty list allows all.
    bool acceptsInputExtensions(const XStrList &extensions) const;

    using List = std::vector<const QXEncoderDesc *>;
    static const List &listEncoders_includeHidden();   // sorted by code point
    // Without those that the user has hidden. The encoder in use is always listed, so that a control can show
    // it.
    static List listEncoders(const QXEncoderDesc *inUse = nullptr);
    static List listEncoders_dropSpecial(const QXEncoderDesc *inUse = nullptr);
    static const QXEncoderDesc *
    findEncoder(std::wstring_view name);   // also a hidden one; null if there is none
    static XStrList hiddenEncoderNames();
    static bool setHiddenEncoderNames(const XStrList &names);

    // For a menu, with separators between the multi encoder, the ordinary encoders and the special ones.
    static std::vector<List> groupEncoders(const List &encoders);
};

// The settings chosen for an encoder.
struct QXEncoderArgs {
    XStr strArgs;                        // its option string
    XStr customFormatExt;                // an extension for its files instead of its own
    std::map<XStr, XStr> frontendData;   // private data of its settings page

    bool operator==(const QXEncoderArgs &) const = default;
};

// Estimates the size and bit rate of an encoder's output.
class QXEncoderInstance
{
public:
    explicit QXEncoderInstance(std::wstring_view name) { LoadEncoder(name, encoder_, {}); }

    int64_t estimateOutputSizeFor(const QXMediaFileInfo &info, const XStr &options);   // 0: unknown
    // Kilobits per second; 0: unknown.
    int64_t kBitrateFor(const QXMediaFileInfo &info, const XStr &options);
    int64_t kBitrateForArgs(const XStr &options);   // for CD audio

private:
    clQxEncoder encoder_;
};

// Returns the command line of the program that the encoder runs, or else its options, for tags.
XStr DescribeEncoderSettings(XStr encoderOptions);

#pragma once

#include "engine/module_lookup.h"
#include "engine/queries/media_file_info.h"

#include <map>
#include <optional>

// What a user can choose to convert to. Described once, by the modules themselves; the descriptors last as
// long as the program.
struct QXEncoderDesc {
    XStr name;
    XStr formatExtension;   // with its dot
    bool outputsFiles = false;
    bool isSpecialPurpose = false;           // its name stands in square brackets
    bool disableConvertToFolder = false;     // no folder can be chosen for its output
    bool disableSameFolder = false;          // nor that of the source
    bool ignoresEffects = false;             // since it decodes no audio
    XStrList restrictInputExtensions = {};   // the only sources that it takes, as "cue"; empty: all

    static constexpr std::wstring_view strMultiEncoder = L"[Multi Encoder]";
    bool isMultiEncoder() const { return name == strMultiEncoder; }
    bool takesInputExtensions(const XStrList &extensions) const;   // every one of them, in any case

    using List = std::vector<const QXEncoderDesc *>;
    static const List &listEncoders_includeHidden();   // sorted by their code points
    static List listEncoders();
    static List listEncoders_dropSpecial();
    static const QXEncoderDesc *findEncoder(std::wstring_view name);   // also a hidden one; null for none
    static XStrList hiddenEncoderNames();
    static bool setHiddenEncoderNames(const XStrList &names);

    // For a menu, with a line between the groups: the multi encoder, the ordinary ones, the special ones.
    static std::vector<List> groupEncoders(const List &encoders);
};

// The settings chosen for an encoder.
struct QXEncoderArgs {
    XStr strArgs;                        // its option string
    XStr customFormatExt;                // an extension for its files instead of its own
    std::map<XStr, XStr> frontendData;   // what its settings page keeps for itself

    bool operator==(const QXEncoderArgs &) const = default;
};

// An encoder that is asked what would come out.
class QXEncoderInstance
{
public:
    explicit QXEncoderInstance(std::wstring_view name) { LoadEncoder(name, encoder_, {}); }

    int64_t estimateOutputSizeFor(const QXMediaFileInfo &info, const XStr &options);   // 0: nobody knows
    // Kilobits per second; 0: nobody knows.
    int64_t kBitrateFor(const QXMediaFileInfo &info, const XStr &options);
    int64_t kBitrateForArgs(const XStr &options);   // for CD audio

private:
    clQxEncoder encoder_;
};

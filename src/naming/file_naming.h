#pragma once

#include "core/settings/settings.h"
#include "engine/queries/media_file_info.h"
#include "naming/location.h"

// Where the outputs of an encoder go and how they are called.
class ZKTFileNaming
{
public:
    enum Type : uint32_t {
        SameFolder,     // beside the source, under its name
        SingleFolder,   // in the destination, under the name of the source
        Dynamic,        // below the destination, as the pattern says
        Parent,         // as the whole conversion does; no names of its own
    };
    static constexpr std::wstring_view defaultDynamicFormat = L"[artist]/[artist] - [title]";
    // Pairs of characters, what is replaced and by what; "*" deletes.
    static constexpr std::wstring_view defaultReplacement = L"/-:;?\uFF1F";

    Type fileNamingType = SameFolder;
    XStr dynamicFormat = defaultDynamicFormat;
    std::optional<ZKTLocationDescriptor> destination;
    XStr characterReplacement;
    bool ansiOnly = false;   // names in plain ASCII
    // What the pattern may name, and the effects that change the tags that it names.
    XStr encoderName;
    XStr encoderExtra;       // its option string
    XStr encoderExtension;   // with its dot
    XStr dspEffectsString;

    ZKTFileNaming();   // as the settings of the converter say
    // A bare one that shows what a pattern makes of exampleMediaInfo.
    static ZKTFileNaming exampleNamingGen(std::wstring_view pattern);
    static QXMediaFileInfo exampleMediaInfo(bool compilation, bool multiDisc);
    static ZKTFileNaming namingSameFolder();
    static ZKTFileNaming namingSingleFolderLoc(const ZKTLocationDescriptor &location);
    static ZKTFileNaming namingPreservePath(std::wstring_view folder);   // the folders of the source below it

    // Each stands in a key of the settings. Old ones are read in the present form, as patterns.
    static ZKTFileNaming fromRegKey(const XStr &key);
    void serializeToRegKey(const XStr &key, XRegistryTransaction &transaction) const;
    void convertToR16Dynamic();
    static std::vector<ZKTFileNaming> loadRecentList();   // ten at most, the last one first
    static bool saveRecentList(const std::vector<ZKTFileNaming> &namings);

    // The name of an output below its base folder, without an extension. Nothing when the pattern needs what
    // the file says about itself and there is no information, or when there is no name of its own.
    std::optional<XStr> subPathForSource(const XStr &source, const QXMediaFileInfo *info) const;
    // The whole path, also for a name that the user has edited. Nothing when the destination can't be
    // reached.
    std::optional<XStr> fullPathForSubPath(const XStr &subPath, const XStr &source, const XStr &extension);
    std::optional<XStr> fullPathForSource(const XStr &source, const QXMediaFileInfo *info,
                                          const XStr &extension);

    bool prepareFolder();   // proves that outputs can be written; false with errno
    bool needsMetaFromFiles() const;
    bool isSameFolder() const;
    bool isOrigFileName() const;
    bool usesEncoderInfo() const;
    XStr descriptionRaw() const;   // the destination and the pattern

    // Whether they put outputs into the same places. Encoders and effects don't matter.
    bool operator==(const ZKTFileNaming &other) const;

private:
    struct Bare {
    };
    explicit ZKTFileNaming(Bare) {}

    NTag variablesFor(const XStr &source, const QXMediaFileInfo *info) const;
    void addEncoderVariables(NTag &variables, const QXMediaFileInfo *info) const;
    XStr makeSafe(const XStr &name) const;

    bool isExample_ = false;
};

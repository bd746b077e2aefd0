#pragma once

#include "core/settings/settings.h"
#include "engine/queries/media_file_info.h"
#include "naming/location.h"

// Determines the folder and the name of output files.
class ZKTFileNaming
{
public:
    enum Type : uint32_t {
        SameFolder,     // next to the source, with the same name
        SingleFolder,   // in the destination folder, with the source's name
        Dynamic,        // below the destination folder, with a name from the pattern
        Parent,         // like the whole conversion; has no settings of its own
    };
    static constexpr std::wstring_view defaultDynamicFormat = L"[artist]/[artist] - [title]";
    static constexpr std::wstring_view defaultRipperFormat =
        L"[MAXLENGTH]80,[IFVALUE]album artist,[album artist],[IFCOMP]Various "
        L"Artists[][IF!COMP][artist][][][]/"
        L"[MAXLENGTH]80,[album][][IFMULTI], Disc [disc][]/[MAXLENGTH]80,[track] [artist] - [title][]";
    static constexpr const wchar_t *ripperPatternsSetting = L"CDRipper_Namings";   // those used before
    // Each character is followed by its replacement; "*" deletes it.
    static constexpr std::wstring_view defaultReplacement = L"/-:;?\uFF1F";

    Type fileNamingType = SameFolder;
    XStr dynamicFormat = defaultDynamicFormat;
    std::optional<ZKTLocationDescriptor> destination;
    XStr characterReplacement;
    bool ansiOnly = false;   // use only ASCII characters
    // Values for the pattern, and the effects that change the tags in it.
    XStr encoderName;
    XStr encoderExtra;       // options of the encoder
    XStr encoderExtension;   // with the dot; empty for that of the encoder
    XStr dspEffectsString;

    ZKTFileNaming();   // uses the settings of the converter
    // Returns a minimal object, to show the result of a pattern for a real source or for exampleMediaInfo.
    enum class ExampleOf { Source, MediaInfo };
    static ZKTFileNaming exampleNamingGen(std::wstring_view pattern, ExampleOf kind = ExampleOf::Source);
    static QXMediaFileInfo exampleMediaInfo(bool compilation, bool multiDisc);
    static ZKTFileNaming namingSameFolder();
    static ZKTFileNaming namingSingleFolderLoc(const ZKTLocationDescriptor &location);
    static ZKTFileNaming namingPreservePath(std::wstring_view folder);   // keeps the source folders below it
    // The same, but without the folders that lead to the user's music folder, his home folder or the disk.
    static ZKTFileNaming namingPreserveSubfolders(std::wstring_view folder);

    // Each object has its own settings key. Old formats are converted to patterns when they are read.
    static ZKTFileNaming fromRegKey(const XStr &key);
    void serializeToRegKey(const XStr &key, XRegistryTransaction &transaction) const;
    void convertToR16Dynamic();
    void setLocation(const ZKTFileNaming &other);   // takes over the folder with the pattern that names files
    static std::vector<ZKTFileNaming> loadRecentList();   // at most ten, starting with the most recent one
    static bool saveRecentList(const std::vector<ZKTFileNaming> &namings);

    // Returns the output path relative to the destination, without an extension. Returns nothing if the
    // pattern needs information from the file and info is null, or if the type is Parent.
    std::optional<XStr> subPathForSource(const XStr &source, const QXMediaFileInfo *info) const;
    // Some patterns begin with "/". Below the destination, this is no full path, and isn't shown.
    XStr shownSubPath(const XStr &subPath) const;
    // Returns the complete path, also for a name that the user has edited. Returns nothing if the destination
    // is not accessible.
    std::optional<XStr> fullPathForSubPath(const XStr &subPath, const XStr &source, const XStr &extension);
    std::optional<XStr> fullPathForSource(const XStr &source, const QXMediaFileInfo *info,
                                          const XStr &extension);

    bool prepareFolder();   // checks that files can be written; returns false with errno on failure
    bool needsMetaFromFiles() const;
    bool isSameFolder() const;
    bool isOrigFileName() const;
    bool usesEncoderInfo() const;
    XStr descriptionRaw() const;   // the destination and the pattern

    // Returns whether both write output files to the same paths. Encoders and effects are ignored.
    bool operator==(const ZKTFileNaming &other) const;

private:
    struct Bare {
    };
    explicit ZKTFileNaming(Bare) {}

    XStr patternFor(NTag &variables) const;
    XStr patternWithoutMissingArtist(const NTag &variables) const;
    XStr titleFromFileName(NTag variables) const;
    NTag variablesFor(const XStr &source, const QXMediaFileInfo *info) const;
    XStr localSource(const XStr &source) const;
    void addEncoderVariables(NTag &variables, const QXMediaFileInfo *info) const;
    XStr makeSafe(const XStr &name) const;

    std::optional<ExampleOf> example_;
};

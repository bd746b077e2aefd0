#pragma once

#include "conversion/file_name_check.h"
#include "engine/module_lookup.h"

#include <functional>

// Asks an encoder and its effects which files they will write in addition to the destinations.
class PlannedOutputs
{
public:
    explicit PlannedOutputs(const ZKTMultiEncEntry &output);

    // getInfo is called only if a module writes additional files.
    using GetInfo = std::function<const QXMediaFileInfo *()>;
    void AddFilesTo(ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo);
    // Call this when AddFilesTo was called for all entries: a CD image is recognised by all its tracks.
    void UpdateOwnFiles(ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo);

    // For a skipped source with an existing output: adds what the effects write beside it.
    void AddFolderFilesTo(ZKTCheckFileNamesEntry &entry);

    // For one of the batchFiles.
    void FindBatchFileName(STBatchFileName &file);

private:
    XStrList &ListOfEncoder(ZKTCheckFileNamesEntry &entry);
    // These also add to the originals of the entry.
    template <class Handle>
    XStrList QueryFiles(Handle &module, const XStr &options, const XStr &effectChain,
                        ZKTCheckFileNamesEntry &entry, const QXMediaFileInfo *info,
                        bool knowsAllSources = false) const;
    template <class Handle>
    XStrList QueryFiles(Handle &module, const XStr &options, const XStr &effectChain,
                        ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo) const;

    struct Effect {
        clQxDSP Module;
        XStr Options;
        XStr TagEffects;   // those whose result it uses
    };

    clQxEncoder encoder_;
    XStr encoderOptions_;
    XStr effectChain_;   // empty if no effect runs
    bool keepsLength_;
    std::vector<Effect> effects_;
};

// Call this when all entries are known. The playlist of an encoder is named after its first file, which may
// be an existing one that is skipped. It is kept in the first entry only, with the name that it will have.
// This reads existing playlists.
void AddPlaylists(ZKTCheckFilenamesState &state, std::vector<PlannedOutputs> &planned);

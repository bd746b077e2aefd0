#pragma once

#include "conversion/conversion_spec.h"
#include "conversion/volume_paths.h"

#include <optional>

XStr EndOfPath(const XStr &path, int folders);   // the name with the innermost folders

// How outputs get their paths.
struct OutputNaming {
    XStr Pattern;
    XStr Folder;   // in which all of them are, with its trailing "/"

    static OutputNaming Of(const ZKTMultiEncEntry &encoder, const XStr &output);
    auto operator<=>(const OutputNaming &) const = default;
};

// Remembers which files were made from which songs. If the tags or the folder of a song change, its next
// output has another name, and the earlier one would stay beside it.
class EarlierOutputs
{
public:
    explicit EarlierOutputs(VolumePaths paths = {});   // reads the list
    // Returns the paths that outputs of this song got in the same way, the latest first, also while the song
    // had another path on its disk. They may not exist any more, and the source may hold another song now.
    std::vector<XStr> MadeFrom(const XStr &source, const OutputNaming &naming) const;
    // Returns those outputs whose songs are gone. Accesses the disks.
    std::vector<XStr> OfLostSources(const OutputNaming &naming) const;
    // Returns those of files on other disks whose name and folder are the same: the collection may have been
    // copied. Albums can have equal names, too.
    std::vector<XStr> MadeFromCopies(const XStr &source, const OutputNaming &naming) const;
    // A memory card may have been copied to a larger one. Returns the copy of an output on the disk of
    // another file, or an empty path.
    XStr FindOnDiskOf(const XStr &neighbour, const XStr &output) const;
    // Returns whether a file can be this output in another folder, to which the user has moved it.
    bool MayBeMoved(const XStr &output, const XStr &file) const;
    // Returns whether a file has been where and as it is since before the output was made. Then it is not
    // what has become of the output's source.
    bool IsOlderThanOutput(const XStr &file, const XStr &output) const;
    // Returns whether the output was encoded with these options and effects, or nothing if that isn't known.
    std::optional<bool> HasSettings(const XStr &output, const XStr &settings) const;
    static XStr SettingsOf(const ZKTMultiEncEntry &encoder);   // all that changes the files, as a short text
    const XStr &SourceOf(const XStr &output) const { return origins_.at(output).Source; }   // of a listed one
    // Call this at the end of a run, with the volumes that were mounted at its start. Sources that it has
    // deleted are left out, since others can get their paths.
    static void Add(const QXConversionSpec &run, const VolumePaths &paths);

private:
    struct Origin {
        XStr Source;
        XStr Inode;            // of the source; empty if a renamed file can't be recognised by it
        OutputNaming Naming;   // without a folder in lists of earlier versions
        int64_t Run;           // its time, in seconds
        int64_t Size;          // of the output
        XStr Settings;         // as from SettingsOf; empty for copies, and if they aren't known
    };

    bool HasNaming(const XStr &output, const OutputNaming &naming) const;
    // Songs were moved by the program itself: sources, outputs, or both.
    void Rename(const std::map<XStr, XStr> &newPaths);
    void Write() const;

    VolumePaths paths_;
    std::map<XStr, Origin> origins_;   // by the output
    // Outputs by the path and the inode of their source, and by its name with that of its folder.
    std::multimap<XStr, XStr> byPath_, byInode_, byName_;
};

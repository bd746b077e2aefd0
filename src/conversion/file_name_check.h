#pragma once

#include "conversion/conversion_spec.h"

#include <map>
#include <set>

// The step before every conversion and every rip: each output gets its name, and files that lie there already
// are found, so that the user can be asked.

// One planned output.
struct ZKTCheckFileNamesEntry {
    bool checked = true;   // it will be made
    bool justCopy = false;
    QXConvertSource source2;
    XFileName destination;            // empty: the encoder writes no file
    ReplaceableFiles existing = {};   // what the user agrees to lose with this entry
    uint64_t sourceSizeBytes = 0;
    size_t encoder = 0;           // which of the state's
    size_t userData = 0;          // the index of its source; the ripper's track
    XStrList companions = {};     // files that come and go together with the destination
    XStrList furtherFiles = {};   // named by the encoder or an effect; another name will do as well

    XStrList destinations() const;   // with the companions
};

// A file that lies where an output is going to.
struct ZKTExistingFile {
    ReplaceableFiles file;   // as it was when it was found
    bool isSource = false;   // of this conversion
};

struct ZKTCheckFilenamesState {
    static constexpr const wchar_t *noNamesMessage =
        L"Output file names could not be generated, check output folder settings.";

    std::vector<ZKTMultiEncEntry> encoders;
    std::vector<ZKTCheckFileNamesEntry> entries;          // by source, then by encoder
    std::set<XFileName> alreadyExists;                    // of all that the entries write
    std::map<XFileName, ZKTExistingFile> existingFiles;   // the same
    XStrList unnamed;   // sources that got no destination: nothing may start

    void findExisting();                                                       // fills both; asks the disk
    std::optional<ZKTExistingFile> findExistingFile(const XStr &path) const;   // likewise
    size_t numItemsChecked() const;
    XStr listUnnamed() const;      // the first few, for below noNamesMessage
    QXConversionSpec takeSpec();   // of the checked entries; leaves no entries here

private:
    ReplaceableFiles sources_;   // as they are before the conversion
};

// A file that the user wants converted.
struct SourceToName {
    QXConvertSource source2;
    XFileName namingURL = {};                   // the file that names the outputs; empty: the perceived one
    std::optional<XStr> destinationUser = {};   // typed by the user in the place of what the naming gives
    std::shared_ptr<const QXMediaFileInfo> info = {};   // null: read here when it is needed
};

// Reads files and may mount volumes: not for the main thread. Ends with user_abort when its thread is
// aborted. No two outputs have the same name, and a file that is chosen twice, itself and through a link,
// gets one entry.
ZKTCheckFilenamesState CheckFileNames(const std::vector<SourceToName> &sources,
                                      std::vector<ZKTMultiEncEntry> encoders);

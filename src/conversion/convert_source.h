#pragma once

#include "core/files/folders.h"
#include "core/text/string_list.h"

#include <any>
#include <memory>

// The source of a conversion: the file that the user chose, and the one that the worker process reads, which
// may be a temporary file. Copies share the paths to save memory: each step of a conversion keeps a list of
// all sources, which can be a whole music collection.
class QXConvertSource
{
public:
    std::any userData;   // for the creator of the source; the converter stores the typed destination

    static QXConvertSource withURL(const XStr &path);
    // The worker reads a temporary file, which the caller has to write. It is deleted with the last copy of
    // the source.
    static QXConvertSource temporary(const XStr &path);
    static QXConvertSource joined(const XStrList &paths);

    const XFileName &urlPerceived() const;
    const XFileName &urlForConversion() const;
    const XStrList &concatURLs() const;   // the files that are joined to one output, in their order
    XStrList files() const;               // all files that the worker reads
    XStr specialActionDesc() const;       // "joining" for joined files, or else empty
    XStr perceivedFilename() const;       // for display
    int64_t probeLength() const;          // in milliseconds; unreadable files count as 0

private:
    struct Paths {
        XFileName chosen;
        XStrList joined = {};
        std::unique_ptr<XTempFile> temporary = {};
    };
    static QXConvertSource withPaths(Paths paths);
    const Paths &paths() const;

    std::shared_ptr<const Paths> paths_;
};

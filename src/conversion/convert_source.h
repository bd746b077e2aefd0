#pragma once

#include "core/files/folders.h"
#include "core/text/string_list.h"

#include <any>
#include <memory>

// What is converted: the file that the user chose, and the one that the worker gets, which can be another.
// Copies share the paths, since every step of a conversion keeps a list of a whole collection.
class QXConvertSource
{
public:
    std::any userData;   // free for whoever makes the source

    static QXConvertSource withURL(const XStr &path);
    // The worker gets a temporary file, which the caller fills. It goes with the last copy of the source.
    static QXConvertSource temporary(const XStr &path);
    static QXConvertSource joined(const XStrList &paths);

    const XFileName &urlPerceived() const;
    const XFileName &urlForConversion() const;
    const XStrList &concatURLs() const;   // when several files become one: all of them, in their order
    XStrList files() const;               // all that the worker reads
    XStr specialActionDesc() const;       // what is special about it, in a word
    XStr perceivedFilename() const;       // for people
    int64_t probeLength() const;          // milliseconds; unreadable files count 0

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

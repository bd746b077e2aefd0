#pragma once

#include "core/files/folders.h"
#include "core/text/string_list.h"

#include <any>
#include <memory>

// What is converted: the file that the user chose, and the one that the worker gets, which can be another.
class QXConvertSource
{
public:
    XFileName urlPerceived;
    XFileName urlForConversion;
    XStrList concatURLs;      // when several files become one: all of them, in their order
    XStr specialActionDesc;   // what is special about it, in a word
    std::any userData;        // free for whoever makes the source

    static QXConvertSource withURL(const XStr &path);
    // The worker gets a temporary file, which the caller fills. It goes with the last copy of the source.
    static QXConvertSource temporary(const XStr &path);
    static QXConvertSource joined(const XStrList &paths);

    XStrList files() const;           // all that the worker reads
    XStr perceivedFilename() const;   // for people
    void setPerceivedFilename(XStr name) { perceivedFilename_ = std::move(name); }
    int64_t probeLength() const;   // milliseconds; unreadable files count 0

private:
    XStr perceivedFilename_;
    std::shared_ptr<XTempFile> temporary_;
};

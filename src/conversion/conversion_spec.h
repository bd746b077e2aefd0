#pragma once

#include "conversion/convert_source.h"
#include "conversion/multi_encoder.h"
#include "core/files/placement.h"

// One output that is to be made.
struct QXConversionEntry {
    QXConvertSource convertFrom;
    XFileName urlTo;                // empty: the encoder writes no file
    size_t encoder = 0;             // which of the request's
    ReplaceableFiles replaceable;   // what the user agreed to lose
    ReplaceableFiles sources;       // as they were when the conversion began
    XStrList outputs;               // the files that it has made: some encoders write several
    bool justCopy = false;
    bool hadErrors = false;
    bool sourceIsFlawed = false;   // damaged or not wholly read: it is never deleted
    bool isDone = false;           // the output is there, and was verified if that was asked for
    uint64_t sourceSizeBytes = 0;
};

// All that a user asks for at once.
struct QXConversionSpec {
    std::vector<QXConversionEntry> entries;
    std::vector<ZKTMultiEncEntry> encoders;

    XStrList encoderNames() const
    {
        XStrList names;
        for (const ZKTMultiEncEntry &output : encoders)
            names.Add(output.encoder);
        return names;
    }
    XStr encoderName() const
    {
        return encoders.size() == 1 ? encoders[0].encoder : XStr(QXEncoderDesc::strMultiEncoder);
    }
};

#pragma once

#include "conversion/convert_source.h"
#include "conversion/multi_encoder.h"

// The "Conditional Encoding" effects of an output. They decide before any worker starts whether a file is
// converted, copied unchanged, or skipped.
class QXConditionalEncoding
{
public:
    enum class Action {
        Convert,
        ConvertInsteadOfCopy,   // since a copy would lack what the encoder or another effect does
        Copy,
        Skip,
    };

    explicit QXConditionalEncoding(const ZKTMultiEncEntry &output);

    bool needMetaFromFiles() const;
    // A copy keeps the extension of its source, which changes the destination. A file is also skipped if it
    // would be copied onto itself, or if there is no destination. A rule applies to joined files only if it
    // applies to each of them.
    Action chooseAction(const QXConvertSource &source, const QXMediaFileInfo *info, XStr &destination) const;

private:
    struct Rule {
        bool Copies;
        int64_t Combine;   // 0: any test must pass, 1: all tests
        XStrList Extensions;
        int64_t BitRate, SampleRate, BitsPerSample, FileTest;   // 0: no test

        bool Applies(const XStr &source, const QXMediaFileInfo *info, const XStr &destination) const;
    };

    std::vector<Rule> rules_;
    bool canCopy_ = true;
};

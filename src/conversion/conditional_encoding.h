#pragma once

#include "engine/effect_chain.h"
#include "engine/queries/media_file_info.h"

// The "Conditional Encoding" effects of a chain. They decide before any worker starts whether a file is
// converted, copied unchanged, or skipped.
class QXConditionalEncoding
{
public:
    enum class Action { Convert, Copy, Skip };

    explicit QXConditionalEncoding(const DSPChain &effects);

    bool needMetaFromFiles() const;
    // A copy keeps the extension of its source, which changes the destination. A file is also skipped if it
    // would be copied onto itself, or if there is no destination.
    Action chooseAction(const XStr &source, const QXMediaFileInfo *info, XStr &destination) const;

private:
    struct Rule {
        bool Copies;
        int64_t Combine;   // 0: any test must pass, 1: all tests
        XStrList Extensions;
        int64_t BitRate, SampleRate, BitsPerSample, FileTest;   // 0: no test

        bool Applies(const XStr &source, const QXMediaFileInfo *info, const XStr &destination) const;
    };

    std::vector<Rule> rules_;
};

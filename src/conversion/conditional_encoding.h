#pragma once

#include "engine/effect_chain.h"
#include "engine/queries/media_file_info.h"

// The "Conditional Encoding" effects of a chain. They decide, before any worker starts, whether a file is
// converted, copied as it is, or left out.
class QXConditionalEncoding
{
public:
    enum class Action { Convert, Copy, Skip };

    explicit QXConditionalEncoding(const DSPChain &effects);

    bool needMetaFromFiles() const;
    // A copy keeps the extension of its source, which changes the destination. A file that would be copied
    // onto itself, or to nowhere, is skipped.
    Action decide(const XStr &source, const QXMediaFileInfo *info, XStr &destination) const;

private:
    struct Rule {
        bool Copies;
        int64_t Combine;   // 0: any test holds, 1: all hold
        XStrList Extensions;
        int64_t BitRate, SampleRate, BitsPerSample, FileTest;   // 0: no test

        bool Applies(const XStr &source, const QXMediaFileInfo *info, const XStr &destination) const;
    };

    std::vector<Rule> rules_;
};

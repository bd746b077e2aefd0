#pragma once

#include "conversion/convert_source.h"
#include "conversion/output_settings.h"

#include <algorithm>

// Returns whether none of the effects changes the audio or the tags.
bool KeepContents(const DSPChain &effects);
// Returns whether the audio keeps its length, and a comparison still recognises it.
bool KeepSound(const DSPChain &effects);

// Returns whether the original, or a picture with this time, was changed after the output was written.
bool IsChangedSince(const XStr &output, const XStr &original, uint64_t pictureTime = 0);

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
    bool maySkip() const { return !std::ranges::all_of(rules_, &Rule::Copies); }
    bool testsOutputs() const;   // whether skips() depends on existing files
    // A copy keeps the extension of its source, which changes the destination. A file that would be copied is
    // skipped if it would be copied onto itself, or if there is no destination. A rule applies to joined
    // files only if it applies to each of them. Call skips() once the final names of the outputs are known.
    Action chooseAction(const QXConvertSource &source, const QXMediaFileInfo *info, XStr &destination) const;
    // Whether a file is copied, as far as that doesn't depend on existing files. Doesn't access the disk.
    bool copies(const QXConvertSource &source, const QXMediaFileInfo &info) const;
    bool skips(const QXConvertSource &source, const QXMediaFileInfo *info, const XStrList &outputs) const;
    // Whether the source, or the picture that its folder gives it, was changed after the output was written.
    bool isOutdated(const XStr &output, const QXConvertSource &source, const QXMediaFileInfo *info) const;

private:
    struct Rule {
        bool Copies;
        int64_t Combine;   // 0: one passed test is enough, 1: all must pass
        XStrList Extensions;
        int64_t BitRate, SampleRate, BitsPerSample, FileTest;   // 0: no test

        bool Applies(const XStr &source, const QXMediaFileInfo *info, uint64_t pictureTime,
                     const XStrList &outputs) const;
    };
    uint64_t pictureTime(const XStr &source, const QXMediaFileInfo *info) const;
    bool anyApplies(bool copies, const QXConvertSource &source, const QXMediaFileInfo *info,
                    const XStrList &outputs) const;

    std::vector<Rule> rules_;
    std::vector<XListElementValue> imports_;   // tag rules that import a picture
    bool canCopy_ = true;
};

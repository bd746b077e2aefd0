#include "conversion/conditional_encoding.h"

#include "core/files/files.h"
#include "core/text/options.h"
#include "engine/queries/audio_properties.h"

#include <algorithm>

namespace
{

enum : int64_t { Lossless = 1, Lossy = 2 };   // special values of the bit rate test
enum : int64_t { SourceIsNewer = 1, DestinationExists = 4, DestinationIsMissing = 5, DestinationIsNewer = 6 };

// Values must be above a positive limit, or below the magnitude of a negative one.
bool PassesLimit(int64_t value, int64_t limit)
{
    constexpr int64_t orEqual = 0x80000;
    const int64_t magnitude = std::abs(limit), bound = magnitude & ~orEqual;
    return (value == bound && (magnitude & orEqual)) || (limit > 0 ? value > bound : value < bound);
}

bool PassesBitRate(const QXMediaFileInfo &info, int64_t test)
{
    if (test == Lossless || test == Lossy)
        return IsLosslessQuality(info.MediaProps.GetValue(L"Audio Quality")) == (test == Lossless);
    return test > 0 ? info.AudioInfo.bps > test * 1000 : info.AudioInfo.bps < -test * 1000;
}

bool PassesFileTest(const XStr &source, const XStr &destination, int64_t test)
{
    switch (test) {
    case SourceIsNewer:
        return GetFileModificationTime(source) > GetFileModificationTime(destination);
    case DestinationIsNewer:
        return GetFileModificationTime(destination) > GetFileModificationTime(source);
    case DestinationExists:
        return FileExists(destination);
    case DestinationIsMissing:
        return !FileExists(destination);
    default:
        return false;
    }
}

}   // namespace

QXConditionalEncoding::QXConditionalEncoding(const DSPChain &effects)
{
    for (const ChainEffect &effect : effects) {
        if (effect.Path != L"Conditional Encoding")
            continue;
        const XListElementValue options(effect.Options);
        const auto number = [&](const wchar_t *name) {
            return static_cast<int32_t>(options.Value(name).ToInt64());
        };
        const XStr extensions = options.Value(L"ext");
        rules_.push_back({number(L"action") == 0, number(L"cond"),
                          extensions.IsEmpty() ? XStrList() : XStrList(extensions, L"; "), number(L"bitrate"),
                          number(L"freq"), number(L"bitdepth"), number(L"gen")});
    }
}

bool QXConditionalEncoding::needMetaFromFiles() const
{
    return std::ranges::any_of(
        rules_, [](const Rule &rule) { return rule.BitRate || rule.SampleRate || rule.BitsPerSample; });
}

// If the file could not be read, all tests of its audio fail. Its conversion will report the error.
bool QXConditionalEncoding::Rule::Applies(const XStr &source, const QXMediaFileInfo *info,
                                          const XStr &destination) const
{
    const bool isKnown = info && info->AudioInfo.WFXEx.nSamplesPerSec != 0;
    bool all = true, any = false;
    const auto addResult = [&](bool passes) {
        all &= passes;
        any |= passes;
    };
    if (!Extensions.IsEmpty())
        addResult(Extensions.Find(GetFileExtension(source), true));
    if (BitRate)
        addResult(isKnown && PassesBitRate(*info, BitRate));
    if (SampleRate)
        addResult(isKnown && PassesLimit(info->AudioInfo.WFXEx.nSamplesPerSec, SampleRate));
    if (BitsPerSample)
        addResult(isKnown && PassesLimit(info->AudioInfo.WFXEx.wBitsPerSample, BitsPerSample));
    if (FileTest)
        addResult(PassesFileTest(source, destination, FileTest));
    return (Combine == 1 && all) || (Combine == 0 && any);
}

QXConditionalEncoding::Action
QXConditionalEncoding::chooseAction(const XStr &source, const QXMediaFileInfo *info, XStr &destination) const
{
    Action action = Action::Convert;
    for (const Rule &rule : rules_) {
        if (!rule.Applies(source, info, destination))
            continue;
        if (!rule.Copies || destination.IsEmpty())
            return Action::Skip;
        const XStr extension = GetFileExtension(source);
        destination = RemoveFileExtension(destination) + (extension == L"." ? XStr() : extension);
        action = Action::Copy;
    }
    return action == Action::Copy && IsSameFile(source, destination) ? Action::Skip : action;
}

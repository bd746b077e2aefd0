#include "conversion/conditional_encoding.h"

#include "core/files/file_numbers.h"
#include "core/files/file_patterns.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/text/options.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/queries/audio_properties.h"
#include "tagging/rules.h"
#include "tags/common_names.h"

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

// Returns how much smaller a copy can be because it has another ReplayGain than its source, or none.
int64_t SizeOfReplacedGain(const QXTag &source, const QXTag &copy)
{
    constexpr int64_t maxOverhead = 16;   // of a field, in the formats whose tags shrink
    int64_t size = 0;
    for (const XStr name : ReplayGainFields)
        if (const XStr value = source.GetValue(name); !value.IsEmpty() && value != copy.GetValue(name))
            size += name.Length() + value.Length() + maxOverhead;
    return size;
}

// The file grows if its tags have no room for the gain. Some formats only know the size with the tags.
bool HasSameAudio(const XStr &source, const XStr &output)
{
    const QXMediaFileInfo original = QXMediaFileInfo::readLiteInfoFromFile(source),
                          copy = QXMediaFileInfo::readLiteInfoFromFile(output);
    const STQxAudioInfo &audio = original.AudioInfo, &copied = copy.AudioInfo;
    return audio.Lengthmsec > 0 && copied.Lengthmsec == audio.Lengthmsec &&
           copied.FileSize + SizeOfReplacedGain(original.IDTags, copy.IDTags) >= audio.FileSize;
}

// Whether this can be a copy of the source, which keeps its time, also when it gets its ReplayGain.
bool IsCopy(const XStr &source, const XStr &output)
{
    const uint64_t time = GetFileModificationTime(source), copied = GetFileModificationTime(output);
    return FileExists(output) && copied <= time && time - copied < FileTimePrecision &&
           GetFileExtension(source) == GetFileExtension(output) &&
           (GetFileSize(source) == GetFileSize(output) || HasSameAudio(source, output));
}

// Some encoders write several files. The output exists if all of them do, and the oldest one counts. The
// source can't be newer than its copy.
bool PassesFileTest(const XStr &source, uint64_t pictureTime, const XStrList &outputs, int64_t test)
{
    const uint64_t sourceTime = std::max(GetFileModificationTime(source), pictureTime);
    const bool exists = std::ranges::all_of(outputs, [](const XStr &path) { return FileExists(path); });
    uint64_t written = exists ? UINT64_MAX : 0;
    for (const XStr &path : outputs)
        written = std::min(written, GetFileModificationTime(path));
    const auto isCopy = [&] { return outputs.Count() == 1 && IsCopy(source, outputs[0]); };
    switch (test) {
    case SourceIsNewer:
        return sourceTime > written && !isCopy();
    case DestinationIsNewer:
        return written > sourceTime || isCopy();
    case DestinationExists:
        return exists;
    case DestinationIsMissing:
        return !exists;
    default:
        return false;
    }
}

// Returns whether a copy can take the place of this output. An encoder that makes several files of a source
// has to read it, and so has an effect that changes the audio or the tags. Passes over the finished outputs
// also work on copies.
bool CanBeCopied(const ZKTMultiEncEntry &output)
{
    return !IsNoFileExtension(output.outputExtension()) && KeepContents(output.dspEffects);
}

}   // namespace

// If the output has the time of its original, as far as the disk can store it, nobody knows when it got its
// picture.
bool IsChangedSince(const XStr &output, const XStr &original, uint64_t pictureTime)
{
    const uint64_t written = GetFileModificationTime(output), changed = GetFileModificationTime(original);
    const bool hasOwnTime = written >= changed + FileTimePrecision;
    return changed >= written + FileTimePrecision ||
           (hasOwnTime && pictureTime >= written + FileTimePrecision);
}

bool KeepContents(const DSPChain &effects)
{
    return std::ranges::all_of(effects, [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::KeepsContents) ||
               GetEffectProperty(effect, Property::MeasuringPass);
    });
}

bool KeepSound(const DSPChain &effects)
{
    return std::ranges::all_of(effects, [](const ChainEffect &effect) {
        return KeepContents({effect}) || GetEffectProperty(effect, Property::KeepsSound);
    });
}

QXConditionalEncoding::QXConditionalEncoding(const ZKTMultiEncEntry &output)
{
    for (const ChainEffect &effect : output.dspEffects) {
        const XListElementValue options(effect.Options);
        if (effect.Path == L"ID Tag Processing" && options.Contains(L"importart"))
            imports_.push_back(options);
        if (effect.Path != L"Conditional Encoding")
            continue;
        const auto number = [&](const wchar_t *name) {
            return static_cast<int32_t>(options.Value(name).ToInt64());
        };
        rules_.push_back({number(L"action") == 0, number(L"cond"), ParseFilePatterns(options.Value(L"ext")),
                          number(L"bitrate"), number(L"freq"), number(L"bitdepth"), number(L"gen")});
    }
    canCopy_ = !rules_.empty() && CanBeCopied(output);
}

bool QXConditionalEncoding::needMetaFromFiles() const
{
    const bool needsTags =
        testsOutputs() && std::ranges::any_of(imports_, [](const XListElementValue &rules) {
            return rules.Value(L"importart").Contains(L"[");
        });
    return needsTags || std::ranges::any_of(rules_, [](const Rule &rule) {
               return rule.BitRate || rule.SampleRate || rule.BitsPerSample;
           });
}

// Returns when the picture that a source gets from its folder was changed, or 0. The outputs contain it, too.
uint64_t QXConditionalEncoding::pictureTime(const XStr &source, const QXMediaFileInfo *info) const
{
    uint64_t newest = 0;
    for (const XListElementValue &rules : imports_)
        if (const XStr path = GetImportedArtPath(info ? info->IDTags : QXTag(), rules, source);
            !path.IsEmpty())
            newest = std::max(newest, GetFileModificationTime(path));
    return newest;
}

// If the file could not be read, all tests of its audio fail. Its conversion will report the error.
bool QXConditionalEncoding::Rule::Applies(const XStr &source, const QXMediaFileInfo *info,
                                          uint64_t pictureTime, const XStrList &outputs) const
{
    const bool isKnown = info && info->AudioInfo.WFXEx.nSamplesPerSec != 0;
    bool all = true, any = false;
    const auto addResult = [&](bool passes) {
        all &= passes;
        any |= passes;
    };
    if (!Extensions.IsEmpty())
        addResult(MatchesAnyPattern(GetFileName(source), Extensions));
    if (BitRate)
        addResult(isKnown && PassesBitRate(*info, BitRate));
    if (SampleRate)
        addResult(isKnown && PassesLimit(info->AudioInfo.WFXEx.nSamplesPerSec, SampleRate));
    if (BitsPerSample)
        addResult(isKnown && PassesLimit(info->AudioInfo.WFXEx.wBitsPerSample, BitsPerSample));
    if (FileTest)   // without outputs, they are not known yet
        addResult(!outputs.IsEmpty() && PassesFileTest(source, pictureTime, outputs, FileTest));
    return (Combine == 1 && all) || (Combine == 0 && any);
}

bool QXConditionalEncoding::testsOutputs() const
{
    return std::ranges::any_of(rules_, [](const Rule &rule) { return rule.FileTest != 0; });
}

bool QXConditionalEncoding::anyApplies(bool copies, const QXConvertSource &source,
                                       const QXMediaFileInfo *info, const XStrList &outputs) const
{
    const XStrList files = source.files();
    std::vector<QXMediaFileInfo> joined;
    if (files.Count() > 1 && needMetaFromFiles())
        for (const XStr &file : files)
            joined.push_back(QXMediaFileInfo::readLiteInfoFromFile(file));
    const uint64_t changed = testsOutputs() && !outputs.IsEmpty() ? pictureTime(files[0], info) : 0;
    return std::ranges::any_of(rules_, [&](const Rule &rule) {
        bool applies = rule.Copies == copies;
        for (size_t i = 0; applies && i < files.Count(); ++i)
            applies = rule.Applies(files[i], joined.empty() ? info : &joined[i], changed, outputs);
        return applies;
    });
}

QXConditionalEncoding::Action QXConditionalEncoding::chooseAction(const QXConvertSource &source,
                                                                  const QXMediaFileInfo *info,
                                                                  XStr &destination) const
{
    if (rules_.empty())
        return Action::Convert;
    const XStr first = source.files()[0], extension = GetFileExtension(first);
    const XStr copy = RemoveFileExtension(destination) + (extension == L"." ? XStr() : extension);
    Action action = Action::Convert;
    if (anyApplies(true, source, info, destination.IsEmpty() ? XStrList() : XStrList{copy.c_str()})) {
        if (destination.IsEmpty())
            return Action::Skip;
        if (source.concatURLs().IsEmpty())
            action = canCopy_ ? Action::Copy : Action::ConvertInsteadOfCopy;
    }
    if (action == Action::Copy)
        destination = copy;
    const bool isSkipped =
        skips(source, info, {}) || (action == Action::Copy && IsSameFile(first, destination));
    return isSkipped ? Action::Skip : action;
}

bool QXConditionalEncoding::copies(const QXConvertSource &source, const QXMediaFileInfo &info) const
{
    return canCopy_ && source.concatURLs().IsEmpty() && anyApplies(true, source, &info, {});
}

bool QXConditionalEncoding::skips(const QXConvertSource &source, const QXMediaFileInfo *info,
                                  const XStrList &outputs) const
{
    return anyApplies(false, source, info, outputs);
}

bool QXConditionalEncoding::isOutdated(const XStr &output, const QXConvertSource &source,
                                       const QXMediaFileInfo *info) const
{
    const XStrList files = source.files();
    const uint64_t picture = pictureTime(files[0], info);
    return std::ranges::any_of(files,
                               [&](const XStr &file) { return IsChangedSince(output, file, picture); });
}

#include "tasks/arrange_audio.h"

#include "core/application.h"
#include "core/files/companions.h"
#include "core/files/files.h"
#include "engine/batch_files.h"
#include "engine/join_list.h"
#include "naming/location.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "tasks/audio_file_move.h"

#include <algorithm>
#include <cerrno>
#include <set>

namespace
{

constexpr wchar_t MoveRecords[] = L"Arranged.tmp";
constexpr wchar_t TargetElement[] = L"target";

// Returns an empty path if the folder that the user chose is not available.
XStr FindRoot(const XListElementValue &options)
{
    const XStr root = options.Value(L"root");
    if (!options.Contains(L"rootbookmark"))
        return root.IsEmpty() ? GetKnownFolder(KnownFolder::Music) : root;
    std::string bookmark;
    Base64Decode(options.Value(L"rootbookmark").ToAnsi(), bookmark);
    auto location = ZKTLocationDescriptor::withBookmark(XMem(bookmark.begin(), bookmark.end()), {}, root);
    return location.resolve() ? location.url() : root;
}

XStr MakeTargetPath(const XListElementValue &options, const XStr &root, const STQxEncoderFluid &conversion)
{
    const XStr title = GetFileTitle(conversion.Source), extension = GetFileExtension(conversion.Source);
    NTag tags, properties;
    tags.FromRaw(conversion.TagData);
    properties.FromRaw(conversion.PropsData);
    const NTag variables = NamingVariablesToMoveFile(conversion.Source, conversion.Source, tags, properties,
                                                     conversion.Info ? *conversion.Info : STQxAudioInfo());

    const XStr pattern = options.Value(L"naming", L"[artist]/[artist] - [album] - [track] - [title]");
    XStr name = ExpandNamingPattern(pattern, variables, {}, true);
    if (name.IsEmpty() || name.EndsWith(L"/"))   // the pattern gives no file name
        name += title;
    return AppendSafePath(root, name, FileNameReplacement()) + extension;
}

XStrList ListReplaceableTargets(const XListElementValue &options, const XStr &target)
{
    if (!options.Contains(L"overwrite"))
        return {};
    return target.EndsWith(L".wv", true) ? XStrList{target.c_str(), GetCorrectionPath(target).c_str()}
                                         : XStrList{target.c_str()};
}

void ReportExistingTarget(const XStr &source, const XStr &target, const XListElementValue &options,
                          const STNStdReport &report)
{
    StdReportInfo(options.Contains(L"overwrite")
                      ? L"'" + source + L"' stays where it is: '" + target + L"' is another file."
                      : L"File Exists, overwrite option off '" + target + L"'",
                  report);
}

// Renames a file to a free name in its folder. Returns an empty path with errno on failure.
XStr RenameToFreeName(const XStr &source, const XListElementValue &options)
{
    constexpr int maxNumber = 10000;
    for (int number = 2; number <= maxNumber; ++number) {
        const XStr path = MakeNumberedPath(source, number);
        if (MoveAudioFile(source, path, options, {}))
            return path;
        if (errno != EEXIST)
            break;
    }
    return {};
}

// On a file system that ignores case, both names refer to the same file, and a direct rename may do nothing.
// So the file is renamed twice.
bool ChangeCaseOfName(const XStr &source, const XStr &target, const XListElementValue &options)
{
    const XStr temporaryPath = RenameToFreeName(source, options);
    // The new name is taken if both names are links to one file.
    return !temporaryPath.IsEmpty() && (MoveAudioFile(temporaryPath, target, options, {}) ||
                                        MoveAudioFile(temporaryPath, source, options, {}));
}

// Returns false with errno on failure; it is EEXIST if the new name is taken.
bool MoveToTarget(const XStr &source, const XStr &target, const XListElementValue &options,
                  const ReplaceableFiles &replaceable)
{
    if (!IsSameFile(source, target))
        return MoveAudioFile(source, target, options, replaceable);
    const XStr oldName = GetFileName(source), newName = GetFileName(target);
    return oldName == newName || !oldName.Equals(newName, true) || ChangeCaseOfName(source, target, options);
}

struct PendingMove {
    XStr Source;
    XStr Target;
};

// The files of a batch whose new names were taken.
class PendingMoves
{
public:
    PendingMoves(const FinishedBatch &batch, const XListElementValue &options, const STNStdReport &report)
        : options_(options), report_(report)
    {
        BatchRecords records(batch.Id, MoveRecords);
        hasFailed_ = !records.Load(report);
        for (const auto &[file, tags] : records.All()) {
            AddBatchFile(file);
            if (const XStr target = tags.GetValue(TargetElement); !target.IsEmpty())
                moves_.push_back({file, target});
        }
    }

    bool Run(const ReplaceableFiles &replaceable)
    {
        if (hasFailed_)   // a file of this batch could be replaced
            return false;
        while (MoveToFreeNames() || BreakCycle()) {
        }
        // The new names of the remaining files belong to files that stay. If those are files of this batch,
        // they are not replaced.
        for (const PendingMove &move : moves_) {
            const auto old = GetFileIdentity(move.Target);
            if (!TryMove(move, old && batchFiles_.contains(*old) ? ReplaceableFiles() : replaceable))
                ReportExistingTarget(move.Source, move.Target, options_, report_);
        }
        return !hasFailed_;
    }

private:
    void AddBatchFile(const XStr &path)
    {
        if (const auto identity = GetFileIdentity(path))
            batchFiles_.insert(*identity);
    }

    // Returns false if the name is taken.
    bool TryMove(const PendingMove &move, const ReplaceableFiles &replaceable)
    {
        if (!MoveAudioFile(move.Source, move.Target, options_, replaceable)) {
            if (errno == EEXIST)
                return false;
            const XStr reason = GetLastErrorText();
            StdReportError(L"Error Moving File '" + move.Source + L"' to '" + move.Target + L"' " + reason,
                           report_);
            hasFailed_ = true;
            return true;
        }
        AddBatchFile(move.Target);
        return true;
    }

    bool MoveToFreeNames()
    {
        return std::erase_if(moves_, [this](const PendingMove &move) { return TryMove(move, {}); }) > 0;
    }

    // If files wait for each other's names in a circle, renames one of them to a free name.
    bool BreakCycle()
    {
        for (PendingMove &first : moves_) {
            const PendingMove *move = &first;
            for (size_t steps = 0; move && steps < moves_.size(); ++steps) {
                move = FindMoveFrom(move->Target);
                if (move == &first)
                    return RenameSourceToFreeName(first);
            }
        }
        return false;
    }

    const PendingMove *FindMoveFrom(const XStr &path) const
    {
        const auto found = std::ranges::find(moves_, path, &PendingMove::Source);
        return found == moves_.end() ? nullptr : &*found;
    }

    bool RenameSourceToFreeName(PendingMove &move)
    {
        const XStr path = RenameToFreeName(move.Source, options_);
        if (path.IsEmpty())
            return false;
        move.Source = path;
        return true;
    }

    const XListElementValue &options_;
    const STNStdReport &report_;
    std::vector<PendingMove> moves_;
    std::set<FileIdentity> batchFiles_;   // files that the batch has moved or will move
    bool hasFailed_ = false;
};

}   // namespace

const EncoderDescription &clEncoder_ArrangeAudio::Describe() const
{
    static constexpr EncoderDescription about = {
        .Extension = NoFileExtension, .Flags = TagOnlyFlags, .RequiredEffect = L"_ArrangeAudio="};
    return about;
}

void clEncoder_ArrangeAudio::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned)
{
    if (const XStr root = FindRoot(options); !root.IsEmpty())
        planned.Files.Append(
            ListReplaceableTargets(options, MakeTargetPath(options, root, planned.Conversion)));
}

bool clEncoder_ArrangeAudio::Begin(STQxEncoderFluid &conversion)
{
    const XStr &source = conversion.Source;
    if (source.EndsWith(JoinListExtension, true))
        return Fail(L"Joined files can't be arranged: each gets a place of its own.");
    const XStr root = FindRoot(options_);
    if (root.IsEmpty())
        return Fail(XStr::Printf(L"Cannot resolve output folder: %s", options_.Value(L"rootfriendly")));
    const XStr target = MakeTargetPath(options_, root, conversion);

    // A batch replaces files only at its end, after all other files have been moved.
    ReplaceableFiles replaceable;
    if (!batchId_)
        for (const XStr &file : ListReplaceableTargets(options_, target))
            replaceable.Add(file);
    const bool isMoved = MoveToTarget(source, target, options_, replaceable);
    if (!isMoved && (errno != EEXIST || !FileExists(target))) {
        const XStr reason = GetLastErrorText();
        return Fail(L"Error Moving File '" + source + L"' to '" + target + L"' " + reason);
    }
    if (!isMoved && !batchId_)
        ReportExistingTarget(source, target, options_, report_);
    if (!batchId_)
        return true;
    NTag record;
    if (!isMoved)
        record.Add(TargetElement, target);
    return BatchRecords(batchId_, MoveRecords).Append(isMoved ? target : source, std::move(record)) ||
           Fail(L"Error noting the new place of '" + source + L"' : " + GetLastErrorText());
}

bool clDSP_ArrangeAudio::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const FinishedBatch batch(value);
    const XListElementValue options(value.Text2);
    return PendingMoves(batch, options, report_).Run(batch.Replaceable);
}

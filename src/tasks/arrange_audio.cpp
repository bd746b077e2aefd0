#include "tasks/arrange_audio.h"

#include "core/application.h"
#include "core/files/companions.h"
#include "core/files/creation_error.h"
#include "core/files/disc_folders.h"
#include "core/files/emptied_folders.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/process/process_mutex.h"
#include "core/text/text_tools.h"
#include "engine/batch_files.h"
#include "engine/join_list.h"
#include "engine/queries/media_file_info.h"
#include "engine/queries/media_format_filter.h"
#include "naming/chosen_folder.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "naming/vocabulary.h"
#include "platform/volumes.h"
#include "tags/playlists/outdated_playlists.h"
#include "tasks/arranged_albums.h"
#include "tasks/audio_file_move.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <set>

namespace
{

constexpr wchar_t MoveRecords[] = L"Arranged.tmp";
constexpr wchar_t TargetElement[] = L"target";
constexpr wchar_t OriginElement[] = L"origin";
constexpr wchar_t AlbumElement[] = L"album";

XStr FindRoot(const XListElementValue &options)
{
    return FindChosenFolder(options.Value(L"root"), options, L"rootbookmark");
}

// Missing tags leave no " - " behind.
XStr ExpandArrangement(const XStr &pattern, const NTag &variables)
{
    XStrList names(ExpandNamingPath(pattern, variables), L"/");
    for (XStr &name : names) {
        XStrList parts(name, L" - ");
        parts.RemoveAll(L"");
        name = parts.Join(L" - ");
    }
    return names.Join(L"/");
}

// Files without a title are named after themselves. If such a file was arranged before, this returns its name
// without what the pattern adds to it, so that this is not added again.
XStr FindOwnName(const XStr &title, const XStr &root, const XStr &pattern, NTag variables)
{
    constexpr wchar_t mark = 0xE000;   // a character without a meaning
    const XStr marked = std::wstring(1, mark);
    variables.SetValue(L"origfilename", marked);
    if (variables.GetValue(L"title") == title)
        variables.SetValue(L"title", marked);
    // Earlier versions kept the hyphens of missing tags.
    for (const XStr &expanded :
         {ExpandArrangement(pattern, variables), ExpandNamingPattern(pattern, variables, {}, true)}) {
        const XStr name =
            GetFileTitle(AppendGeneratedPath(root, expanded, L"." + variables.GetValue(L"extension")));
        const int64_t place = name.FindChar(mark);
        const XStr before = name.Left(place - 1), after = name.Mid(place + 1);
        if (place && !after.Contains(marked) && title.StartsWith(before) && title.EndsWith(after) &&
            title.Length() > before.Length() + after.Length())
            return title.SubStr(place, title.Length() - after.Length());
    }
    return title;
}

// Returns whether the tags say where a file belongs. Its title and number don't, unless the pattern uses
// nothing else.
bool HasPlace(const XStr &pattern, const NTag &variables)
{
    XStr others = pattern;
    NTag otherVariables = variables;
    for (const wchar_t *const name :
         {L"title", L"track", L"track_unpad", L"track_total", L"track_total_unpad", L"disc", L"disc_total",
          L"IFMULTI", L"IF!MULTI", L"IFVALUE"}) {
        others.Replace(XStr::Printf(L"[%s]", name), L"", true);
        others.Replace(XStr::Printf(L"[tag]%s[]", name), L"", true);
        otherVariables.RemoveByName(name);
    }
    return HasNamingValues(pattern, NamingPatternUsesTags(others) ? otherVariables : variables);
}

XStr FindPattern(const XListElementValue &options)
{
    return options.Value(L"naming", DefaultArrangement);
}

// Returns an empty path if the file lacks the tags that the pattern uses.
XStr MakeTargetPath(const XListElementValue &options, const XStr &root, const STQxEncoderFluid &conversion,
                    bool isPlan = false)
{
    const XStr title = GetFileTitle(conversion.Source), extension = GetFileExtension(conversion.Source);
    NTag tags, properties;
    tags.FromRaw(conversion.TagData);
    properties.FromRaw(conversion.PropsData);
    NTag variables = NamingVariablesToMoveFile(conversion.Source, conversion.Source, tags, properties,
                                               conversion.Info ? *conversion.Info : STQxAudioInfo(), !isPlan);
    NTag known = variables;
    const bool hasTitle = variables.GetValue(L"title") == Trimmed(tags.GetValue(L"title"));
    if (!hasTitle)
        known.RemoveByName(L"title");
    const XStr pattern = FindPattern(options);
    if (!HasPlace(pattern, known))
        return {};

    const XStr ownName = FindOwnName(title, root, pattern, variables);
    variables.SetValue(L"origfilename", ownName);
    if (!hasTitle)
        variables.SetValue(L"title", ownName);
    XStr name = ExpandArrangement(pattern, variables);
    if (name.IsEmpty() || name.EndsWith(L"/"))   // the pattern gives no file name
        name += title;
    return AppendGeneratedPath(root, name, extension);
}

// Returns the target with the spelling of existing names if its disk was made for Windows. The name of the
// file itself can still change its case.
XStr SpellTarget(const XStr &source, const XStr &target, CommonSpelling &spelling)
{
    const XStr path = spelling.Find(target);
    return IsSameFile(source, path) ? GetParentFolder(path) + GetFileName(target) : path;
}

// Also creates the folder: otherwise, two workers could create one each, with names that differ only in case.
XStr SpellTargetForWorker(const XStr &source, const XStr &target)
{
    XProcessMutex mutex(L"QxArrangeAudio");
    const XProcessMutex::Guard guard(mutex);
    CommonSpelling spelling;
    const XStr path = SpellTarget(source, target, spelling);
    if (MountedVolumes().IsStillMounted(PathToOS(path)))
        (void)CreateFolderPath(GetParentFolder(path));   // the move tries it again, and reports the error
    return path;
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

// Describes the error in errno.
XStr FormatMoveError(const XStr &source, const XStr &target)
{
    if (errno == ENODEV)
        return FormatUnmountedError(target);
    const XStr reason = GetLastErrorText();
    return L"Error Moving File '" + source + L"' to '" + target + L"' " + reason;
}

void ReportMissingTags(const XStr &source, const STNStdReport &report)
{
    StdReportInfo(L"'" + source + L"' stays where it is: it lacks the tags that the arrangement uses.",
                  report);
}

// Renames a file to a free name in its folder. Returns an empty path with errno on failure.
XStr RenameToFreeName(const XStr &source, const XListElementValue &options, const STNStdReport &report)
{
    return TryNumberedPaths(source, [&](const XStr &path, int) {
        if (path != source)
            return MoveAudioFile(source, path, options, {}, report);
        errno = EEXIST;
        return false;
    });
}

// On a file system that ignores case, both names refer to the same file, and a direct rename may do nothing.
// So the file is renamed twice.
bool ChangeCaseOfName(const XStr &source, const XStr &target, const XListElementValue &options,
                      const STNStdReport &report)
{
    const XStr temporaryPath = RenameToFreeName(source, options, report);
    // The new name is taken if both names are links to one file.
    return !temporaryPath.IsEmpty() && (MoveAudioFile(temporaryPath, target, options, {}, report) ||
                                        MoveAudioFile(temporaryPath, source, options, {}, report));
}

// Returns false with errno on failure; it is EEXIST if the new name is taken.
bool MoveToTarget(const XStr &source, const XStr &target, const XListElementValue &options,
                  const ReplaceableFiles &replaceable, const STNStdReport &report)
{
    if (!IsSameFile(source, target))
        return MoveAudioFile(source, target, options, replaceable, report);
    const XStr oldName = GetFileName(source), newName = GetFileName(target);
    return oldName == newName || !oldName.Equals(newName, true) ||
           ChangeCaseOfName(source, target, options, report);
}

void ReportBlockedFiles(const BlockedFiles &blocked, const XListElementValue &options,
                        const STNStdReport &report)
{
    XStrList sources;
    for (const ArrangedFile &file : blocked.Files)
        sources.Add(L"'" + file.Source() + L"'");
    const ArrangedFile &first = blocked.Files[0];
    if (blocked.Why == BlockedFiles::Reason::TakenTarget)
        ReportExistingTarget(first.Source(), first.Target, options, report);
    else if (blocked.Why == BlockedFiles::Reason::SameTarget)
        StdReportInfo(L"These files stay where they are, since all of them would become '" + first.Target +
                          L"': " + sources.Join(L", "),
                      report);
    else
        StdReportInfo(L"These files stay where they are, since others of their album do: " +
                          sources.Join(L", "),
                      report);
}

// The files of a batch, at its end.
class ArrangedFiles
{
public:
    ArrangedFiles(const FinishedBatch &batch, const XListElementValue &options, const STNStdReport &report)
        : options_(options), report_(report)
    {
        BatchRecords records(batch.Id, MoveRecords);
        hasFailed_ = !records.Load(report);
        count_ = records.All().size();
        CommonSpelling spelling;
        for (const auto &[file, tags] : records.All()) {
            const XStr target = tags.GetValue(TargetElement);
            if (target.IsEmpty() &&
                !batch.Replaceable.Contains(file)) {   // otherwise, another one replaces it
                ReportMissingTags(file, report);
                ++keptCount_;
            }
            files_.push_back({file, target.IsEmpty() ? file : SpellTarget(file, target, spelling),
                              tags.GetValue(OriginElement), tags.GetValue(AlbumElement)});
            albums_[GetParentFolder(files_.back().Source())].insert(files_.back().Album);
            newAlbums_[GetParentFolder(files_.back().Target)].insert(files_.back().Album);
        }
    }

    bool Move(const ReplaceableFiles &replaceable)
    {
        if (hasFailed_)   // a file of this batch could be replaced
            return false;
        KeepBlockedFiles(replaceable);
        for (const ArrangedFile &file : files_)
            AddBatchFile(file.Place);
        while (MoveToAvailableNames(replaceable) || BreakCycle()) {
        }
        for (const ArrangedFile &file : files_)
            ReportExistingTarget(file.Place, file.Target, options_, report_);
        keptCount_ += files_.size();
        MoveAlbumPictures();
        if (keptCount_ > 0)
            StdReportInfo(XStr::Printf(L"%u of %u files stay where they are.", keptCount_, count_), report_);
        return !hasFailed_;
    }

    // After a cancellation: the files that workers have moved are not among those of a repeated run.
    void MovePicturesOfMovedFiles()
    {
        for (const ArrangedFile &file : files_)
            if (!file.Origin.IsEmpty())
                NoteMove(file);
        MoveAlbumPictures();
    }

    void UpdatePlaylists() const
    {
        const XStrList musicFolders = {FindRoot(options_).c_str(),
                                       GetKnownFolder(KnownFolder::Music).c_str()};
        for (const OutdatedPlaylist &playlist :
             ::UpdatePlaylists(newPaths_, musicFolders, options_.Contains(L"extablumart")))
            StdReportInfo(XStr::Printf(L"'%s' still names %u of the moved files by their old paths.",
                                       playlist.Path, playlist.MissingFiles),
                          report_);
        if (options_.Contains(L"rmvemptyfolders"))   // a playlist may have been the last file there
            for (const auto &[oldFolder, folders] : newFolders_)
                RemoveEmptiedFolders(oldFolder);
    }

private:
    void AddBatchFile(const XStr &path)
    {
        if (const auto identity = GetFileIdentity(path))
            batchFiles_.insert(*identity);
    }

    void KeepBlockedFiles(const ReplaceableFiles &replaceable)
    {
        for (const BlockedFiles &blocked : TakeOutBlockedFiles(files_, replaceable)) {
            ReportBlockedFiles(blocked, options_, report_);
            keptCount_ += static_cast<size_t>(std::ranges::count_if(
                blocked.Files, [](const ArrangedFile &file) { return file.Source() != file.Target; }));
            for (const ArrangedFile &file : blocked.Files) {
                AddBatchFile(file.Place);
                if (!file.Origin.IsEmpty() && !TryMove({file.Place, file.Origin, file.Origin, {}}, {}))
                    ReportExistingTarget(file.Place, file.Origin, options_, report_);
            }
        }
    }

    // Returns false if the name is taken.
    bool TryMove(const ArrangedFile &file, const ReplaceableFiles &replaceable)
    {
        const bool wasInPlace = IsSameFile(file.Source(), file.Target);
        if (!MoveToTarget(file.Place, file.Target, options_, replaceable, report_)) {
            if (errno == EEXIST && FileExists(file.Target))
                return false;
            const XStr error = FormatMoveError(file.Place, file.Target);
            StdReportError(error.Contains(file.Place) ? error : L"'" + file.Place + L"': " + error,
                           report_.About(file.Source()));
            hasFailed_ = true;
            return true;
        }
        AddBatchFile(file.Target);
        if (!wasInPlace)
            NoteMove(file);
        return true;
    }

    void NoteMove(const ArrangedFile &file)
    {
        newPaths_.emplace(file.Source(), file.Target);
        newFolders_[GetParentFolder(file.Source())].insert(GetParentFolder(file.Target));
    }

    void MoveAlbumPictures() const
    {
        if (!options_.Contains(L"extablumart")) {
            for (const auto &[oldFolder, folders] : newFolders_)
                ReportLeftPictures(oldFolder, *folders.begin(), report_);
            return;
        }
        std::map<XStr, std::set<XStr>> newFolders = newFolders_;
        std::set<XStr> foldersAboveDiscs;
        for (const auto &[oldFolder, folders] : newFolders_) {
            const XStr album = GetAlbumFolderOfDisc(oldFolder);
            for (const XStr &folder : folders)
                // The folder of a disc may only have got a new name, and still lie below the picture.
                if (!album.IsEmpty() && GetAlbumFolderOfDisc(folder) != album) {
                    newFolders[album].insert(folder);
                    foldersAboveDiscs.insert(album);
                }
        }
        for (const bool areAboveDiscs : {false, true})   // a disc's own picture comes first
            for (const auto &[oldFolder, folders] : newFolders)
                if (foldersAboveDiscs.contains(oldFolder) == areAboveDiscs)
                    MoveAlbumPictures(oldFolder, folders, areAboveDiscs);
    }

    void MoveAlbumPictures(const XStr &oldFolder, const std::set<XStr> &newFolders, bool areAboveDiscs) const
    {
        if (CountAlbums(oldFolder, areAboveDiscs) > 1) {
            if (newFolders != std::set{oldFolder})
                ReportKeptPictures(oldFolder, L"not all songs of its folder have the same album tag",
                                   options_, report_);
            return;
        }
        for (const XStr &folder : newFolders)
            if (folder != oldFolder && HoldsSeveralAlbums(folder))
                return ReportKeptPictures(
                    oldFolder, L"its songs are in '" + folder + L"' now, with those of other albums",
                    options_, report_);
        for (const XStr &folder : newFolders)
            CopyAlbumPictures(oldFolder, folder, options_, report_);
        RemoveCopiedPictures(oldFolder, newFolders, options_, areAboveDiscs);
    }

    size_t CountAlbums(const XStr &folder, bool inSubfolders) const
    {
        std::set<XStr> titles;
        for (auto songs = albums_.lower_bound(folder); songs != albums_.end(); ++songs) {
            if (inSubfolders ? !songs->first.StartsWith(folder) : songs->first != folder)
                break;
            titles.insert(songs->second.begin(), songs->second.end());
        }
        return titles.size();
    }

    // A picture there would be taken for that of all songs.
    bool HoldsSeveralAlbums(const XStr &newFolder) const
    {
        std::set<XStr> titles = newAlbums_.at(newFolder);
        const QXMediaFormatFilter formats;
        for (XFindFile file(L"*.*", newFolder); titles.size() == 1 && file.FindNext();)
            if (const auto identity = GetFileIdentity(file);
                formats.isMediaFile(file) && identity && !batchFiles_.contains(*identity))
                titles.insert(QXMediaFileInfo::readLiteInfoFromFile(file).IDTags.GetValue(L"album"));
        return titles.size() > 1;
    }

    // Other files of the batch are not replaced: they will be moved, or have just got their names.
    bool MoveToAvailableNames(const ReplaceableFiles &replaceable)
    {
        return std::erase_if(files_, [&](const ArrangedFile &file) {
                   const auto old = GetFileIdentity(file.Target);
                   const bool isOfBatch = old && batchFiles_.contains(*old);
                   return TryMove(file, isOfBatch ? ReplaceableFiles() : replaceable);
               }) > 0;
    }

    // If files wait for each other's names in a circle, renames one of them to a free name.
    bool BreakCycle()
    {
        for (ArrangedFile &first : files_) {
            const ArrangedFile *file = &first;
            for (size_t steps = 0; file && steps < files_.size(); ++steps) {
                file = FindFileAt(file->Target);
                if (file == &first)
                    return RenameFileToFreeName(first);
            }
        }
        return false;
    }

    const ArrangedFile *FindFileAt(const XStr &path) const
    {
        const auto found = std::ranges::find(files_, path, &ArrangedFile::Place);
        return found == files_.end() ? nullptr : &*found;
    }

    bool RenameFileToFreeName(ArrangedFile &file)
    {
        const XStr path = RenameToFreeName(file.Place, options_, report_);
        if (path.IsEmpty())
            return false;
        file.Origin = file.Source();
        file.Place = path;
        return true;
    }

    const XListElementValue &options_;
    const STNStdReport &report_;
    std::vector<ArrangedFile> files_;             // that have not been moved yet
    std::set<FileIdentity> batchFiles_;           // all files of the batch, except those to be replaced
    std::map<XStr, XStr> newPaths_;               // of the moved files, by their old path
    std::map<XStr, std::set<XStr>> albums_;       // of all files, by their old folder
    std::map<XStr, std::set<XStr>> newAlbums_;    // the same, by the folder that they are to have
    std::map<XStr, std::set<XStr>> newFolders_;   // of the moved files, by their old folder
    size_t count_ = 0;                            // of all files
    size_t keptCount_ = 0;   // of those that stay although they don't have their new name yet
    bool hasFailed_ = false;
};

bool AreOnOneVolume(const XStr &a, const XStr &b)
{
    const auto first = GetFileIdentity(a), second = GetFileIdentity(b);
    return first && second && first->first == second->first;
}

}   // namespace

const EncoderDescription &clEncoder_ArrangeAudio::Describe() const
{
    static constexpr EncoderDescription about = {
        .Extension = NoFileExtension, .Flags = TagOnlyFlags, .RequiredEffect = L"_ArrangeAudio="};
    return about;
}

bool clEncoder_ArrangeAudio::Get(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::NewPathPattern)
        return clEncoder_TagOnly::Get(name, value);
    value.Text2 = FindPattern(XListElementValue(value.Text1));
    return true;
}

void clEncoder_ArrangeAudio::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned)
{
    const XStr root = FindRoot(options);
    if (root.IsEmpty())
        return;
    if (!planned.Conversion.Info)
        return planned.Files.Add(root);   // so that the tags are read for the real answer
    const XStr &source = planned.Conversion.Source;
    planned.NewPath = SpellTarget(source, MakeTargetPath(options, root, planned.Conversion, true), spelling_);
    if (!planned.NewPath.IsEmpty() && !IsSameFile(planned.NewPath, source))
        planned.Files.Append(ListReplaceableTargets(options, planned.NewPath));
}

bool clEncoder_ArrangeAudio::Begin(STQxEncoderFluid &conversion)
{
    const XStr &source = conversion.Source;
    if (IsJoinList(source))
        return Fail(L"Joined files can't be arranged: each gets a place of its own.");
    const XStr root = FindRoot(options_);
    if (root.IsEmpty())
        return Fail(options_.Contains(L"root")
                        ? FormatMissingFolderError(options_.Value(L"root"), options_, L"rootbookmark")
                        : XStr::Printf(L"Cannot resolve output folder: %s", options_.Value(L"rootfriendly")));
    XStr target = MakeTargetPath(options_, root, conversion);
    if (batchId_)
        return MoveInBatch(conversion, target, root);
    target = SpellTarget(source, target, spelling_);
    if (target.IsEmpty()) {
        ReportMissingTags(source, report_);
        return true;
    }
    ReplaceableFiles replaceable;
    for (const XStr &file : ListReplaceableTargets(options_, target))
        replaceable.Add(file);
    if (MoveToTarget(source, target, options_, replaceable, report_)) {
        CopyAlbumPictures(GetParentFolder(source), GetParentFolder(target), options_, report_);
        RemoveCopiedPictures(GetParentFolder(source), {GetParentFolder(target)}, options_, false);
        return true;
    }
    if (errno != EEXIST || !FileExists(target))
        return Fail(FormatMoveError(source, target));
    ReportExistingTarget(source, target, options_, report_);
    return true;
}

// The batch moves files at its end, when it knows which ones would get the same name. Only moves to another
// volume are made at once, because they take time.
bool clEncoder_ArrangeAudio::MoveInBatch(const STQxEncoderFluid &conversion, XStr target,
                                         const XStr &root) const
{
    const XStr &source = conversion.Source;
    const bool isMovedNow = !target.IsEmpty() && !AreOnOneVolume(source, root);
    if (isMovedNow)
        target = SpellTargetForWorker(source, target);
    NTag record;
    XStr place = source;
    if (!target.IsEmpty())
        record.Add(TargetElement, target);
    NTag tags;
    tags.FromRaw(conversion.TagData);
    record.Add(AlbumElement, tags.GetValue(L"album"));
    if (isMovedNow) {
        if (MoveToTarget(source, target, options_, {}, report_)) {
            place = target;
            record.Add(OriginElement, source);
        } else if (errno != EEXIST || !FileExists(target)) {
            return Fail(FormatMoveError(source, target));
        }
    }
    return BatchRecords(batchId_, MoveRecords).Append(place, std::move(record)) ||
           Fail(L"Error noting the new place of '" + source + L"' : " + GetLastErrorText());
}

bool clDSP_ArrangeAudio::Set(std::wstring_view name, STModuleValue &value)
{
    const bool isCancelled = name == Property::BatchCancelled;
    if (name != Property::BatchEndConversion && !isCancelled)
        return clDSP::Set(name, value);
    const FinishedBatch batch(value);
    const XListElementValue options(value.Text2);
    ArrangedFiles files(batch, options, report_);
    if (isCancelled)
        files.MovePicturesOfMovedFiles();
    const bool moved = isCancelled || files.Move(batch.Replaceable);
    files.UpdatePlaylists();
    return moved;
}

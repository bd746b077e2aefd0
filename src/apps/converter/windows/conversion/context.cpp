/*
 * Takes chosen files through the settings panel and a chain of checks to the progress panel.
 * preConvertDone() drives the chain: files in the output folder are sorted out first, then the
 * names of the new files are worked out, and then one question after the other looks at these
 * names. The confirm functions go on without a question when there is nothing to ask. Since the
 * answers come later, each step gets the rest of the work as a callback. The steps share the
 * checked names, and some also change the setup, which must outlive them.
 */
#include "apps/converter/windows/conversion/context.h"

#include "apps/converter/windows/app_delegate.h"
#include "apps/converter/windows/batch/batch_window.h"
#include "apps/converter/windows/conversion/pre_convert_dialog.h"
#include "apps/converter/windows/conversion/progress_dialog.h"
#include "conversion/free_space.h"
#include "core/application.h"
#include "core/files/file_numbers.h"
#include "core/files/paths.h"
#include "naming/friendly_names.h"
#include "tags/playlists/playlist.h"
#include "ui/models/formatters.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/models/units.h"
#include "ui/models/window_state.h"
#include "ui/naming/file_name_check.h"
#include "ui/panels/status_log.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

static const char *const SourceFolderKey = "SourceFolder";

void QXConvertContext::startOpenFileDialog(ZKTPanelHostBase *parent)
{
    const std::string lastFolder = loadWindowState(SourceFolderKey).toByteArray().toStdString();
    // The dialog starts in the folder of the last choice, or in the music folder if none is
    // stored. Playlists can be chosen beside audio files.
    const FileDialogOptions options = {
        .title = "Choose Files to Convert",
        .start = lastFolder.empty() ? GetKnownFolder(KnownFolder::Music) : PathFromOS(lastFolder),
        .filters = {"Audio Files (" + toQ(QXMediaFormatFilter().dialogPatterns()) +
                    " *.m3u *.M3U *.m3u8 *.M3U8 *.pls *.PLS)"},
    };
    chooseFiles(parent, options, [parent](const XStrList &files) {
        // This must come before files[0] is read. It also keeps the stored folder when nothing was
        // chosen.
        if (files.IsEmpty())
            return;
        saveWindowState(SourceFolderKey, QByteArray::fromStdString(PathToOS(GetParentFolder(files[0]))));
        // The files open in this window only while it shows the launcher. Otherwise they go to
        // another window, so that the panel here is not replaced.
        openLocations(files, parent->isCurrentPanelLauncher() ? parent : ZKTAppDelegate::newOrReusedWindow());
    });
}

void QXConvertContext::preConvertFrom(std::vector<QXConvertSource> sources, ZKTPanelHostBase *host,
                                      PanelPtr invoker, std::vector<QXFinishedSource> repeatedRun,
                                      OtherFiles otherFiles, const XStr &batchProfile)
{
    // If the host belongs to a batch window, the settings name of its session is used, and
    // batchProfile is ignored. The parameter matters for the other windows.
    auto *const batch = ZKTBatchConvertDialog::rootOf(host);
    auto setup = std::make_unique<ConversionSetup>(
        std::move(sources), batch ? batch->session().settingsName() : batchProfile, std::move(repeatedRun));
    setup->otherFiles = std::move(otherFiles);
    if (batch)
        setup->restoreChoices(std::exchange(batch->fileChoices, {}));
    host->setCurrentPanel(std::make_shared<ZKTPreConvertDialog>(std::move(setup), std::move(invoker)));
}

void QXConvertContext::convertAgain(std::vector<QXConvertSource> failed, const PanelPtr &log,
                                    std::vector<QXFinishedSource> run, const XStr &batchProfile)
{
    // The log serves as the invoker, so preConvertDone() can find it later and make it forget what
    // it has stored. Without failed sources, the log is closed after the message.
    if (!failed.empty())
        return preConvertFrom(std::move(failed), log->host(), log, std::move(run), {}, batchProfile);
    tell(log.get(), "Nothing is left to convert.", "Another conversion has finished these files.",
         [log] { log->panelCancel(); });
}

// Otherwise, who fills a phone would learn only after hours that it is too small.
static void confirmSpace(const std::shared_ptr<const QXConversionSpec> &spec, ZKTPanelHostBase *host,
                         std::function<void(bool start)> done)
{
    // The outer function does the slow search in the background and returns the function that goes
    // on with its result. The shared pointer, captured by value, keeps the spec alive until then.
    runInBackground(host->currentPanel().get(), [=]() -> std::function<void()> {
        const std::optional<SpaceShortage> shortage = FindSpaceShortage(*spec);
        return [=] {
            if (!shortage)
                return done(true);
            ask(host, "The disk is probably too small for all files.",
                QString("They need about %1, and %2 are free.")
                    .arg(QXStringTools::formatFileSize(shortage->needed),
                         QXStringTools::formatFileSize(shortage->available)),
                "Convert Anyway", done);
        };
    });
}

// If the output folder lies below a folder of sources, each run would convert the songs of the earlier ones
// again. Without other sources, the user means these, and a repeated run has asked already.
static void confirmEarlierOutputs(std::vector<SourceToConvert> sources,
                                  const std::vector<ZKTMultiEncEntry> &encoders, ZKTPanelHostBase *host,
                                  std::function<void(std::vector<SourceToConvert> sources)> done)
{
    // An encoder counts only if it writes files to a destination of its own. Output beside the
    // sources is left out, because then every source would seem to lie in the output folder.
    const auto isInOutputFolder = [&](const SourceToConvert &source) {
        return std::ranges::any_of(encoders, [&](const ZKTMultiEncEntry &encoder) {
            const ZKTFileNaming &naming = encoder.fileNaming;
            return encoder.encoderDesc() && encoder.encoderDesc()->outputsFiles && naming.destination &&
                   !naming.isSameFolder() &&
                   (naming.fileNamingType == ZKTFileNaming::SingleFolder ||
                    naming.fileNamingType == ZKTFileNaming::Dynamic) &&
                   isAtOrBelow(source.source2.urlPerceived(), naming.destination->url());
        });
    };
    // One source with finished outputs is enough to make this a repeated run.
    const bool isRepeated =
        !std::ranges::all_of(sources, [](const auto &source) { return source.finished.empty(); });
    const auto count = std::ranges::count_if(sources, isInOutputFolder);
    // With 3 of 12 files in the output folder, the user is asked. With none or all 12, the sources
    // go on unchanged.
    if (count == 0 || count == std::ssize(sources) || isRepeated)
        return done(std::move(sources));
    std::vector<SourceToConvert> others = sources;
    std::erase_if(others, isInOutputFolder);
    askChoice(host, QString("Some of these files are in the output folder: %1.").arg(count),
              "They may come from earlier conversions.", {"Leave Them Out", "Convert Them, Too", "Cancel"},
              [=](int choice) {
                  // After Cancel, done isn't called, and so no names are checked. Both lists were
                  // copied into this function, because the locals are gone when the answer comes.
                  if (choice != 2)
                      done(choice == 0 ? others : sources);
              });
}

// Returns a text with a line for each of the first folders.
static QString describeFolders(QStringList folders, const ZKTPanelHostBase *host,
                               const char *noun = "more folder", qsizetype maxFolders = 10)
{
    // With 13 folders and room for 10, further is 3: ten lines stay, and a last line counts the
    // other three. With 10 or fewer, it is zero or negative and nothing is cut.
    const qsizetype further = folders.size() - maxFolders;
    if (further > 0)
        folders.resize(maxFolders);
    // Long lines lose their middle, so that the beginning and the end of a path can still be read.
    // The line with the count is added afterwards and stays whole.
    for (QString &line : folders)
        line = host->fontMetrics().elidedText(line, Qt::ElideMiddle, scaled(380));
    if (further > 0)
        folders += "... and " + formatCount(further, noun);
    return folders.join('\n');
}

// Otherwise, an album that is there in two formats would fill a phone twice without a word.
static void confirmNumbers(const CheckedFileNames &names, ZKTPanelHostBase *host,
                           std::function<void(bool start)> done)
{
    const auto folderOf = [](const auto &entry) {
        return RemoveTrailingSlashes(GetParentFolder(ShownSource(entry.source2.urlPerceived())));
    };
    std::map<XStr, std::set<size_t>> folders;   // with their sources
    // These hold sources and not files. A song that two encoders write is therefore counted once.
    std::set<size_t> numbered, owners;
    XStr example;
    for (const ZKTCheckFileNamesEntry &entry : names->entries) {
        folders[folderOf(entry)].insert(entry.userData);
        if (entry.nameOwner) {
            numbered.insert(entry.userData);
            owners.insert(*entry.nameOwner);
            example = entry.songs()[0];
        }
    }
    for (const ZKTSkippedSource &skipped : names->skipped)   // an effect may skip those that keep their names
        folders[folderOf(skipped)].insert(skipped.userData);
    // Names that could not be made come first: the questions about names are skipped then, and
    // confirmFileNames() gets the result at the end of the chain.
    if (numbered.empty() || !names->unnamedSources.IsEmpty())
        return done(true);
    const auto describe = [&](const std::set<size_t> &sources) {
        QStringList lines;
        // If 3 of the 12 sources in a folder get numbers, its line ends with "3 of 12". Folders
        // without such a source are left out.
        for (const auto &[folder, all] : folders)
            if (const auto count = std::ranges::count_if(all, [&](size_t i) { return sources.contains(i); }))
                lines +=
                    toQ(HomeRelativeDisplayPath(folder)) + QString(": %1 of %2").arg(count).arg(all.size());
        return describeFolders(lines, host, "more folder", 5);
    };
    ask(host, QString("Some songs would get a name that another one has: %1.").arg(numbered.size()),
        "They get a number, such as \"" + toQ(GetFileName(example)) +
            "\". If you have an album in two formats, convert only one of them.\n\n"
            "The songs that get numbers are in:\n" +
            describe(numbered) + "\n\nThose that keep their names are in:\n" + describe(owners),
        "Convert Anyway", done);
}

// Returns 0 to go on without the songs that the user has moved, 1 to convert them again, or 2 to cancel.
static void askAboutMovedFiles(const CheckedFileNames &names, ZKTPanelHostBase *host,
                               std::function<void(int choice)> done)
{
    // An answer of 0 also stands for "nothing to ask", so the caller needs no separate case for
    // it.
    if (names->movedFiles.empty() || !names->unnamedSources.IsEmpty())
        return done(0);
    QStringList files;
    for (const auto &[_, path] : names->movedFiles)
        files += toQ(HomeRelativeDisplayPath(path));
    const bool isSingle = files.size() == 1;
    askChoice(host,
              formatCount(files.size(), "file") + (isSingle ? " is" : " are") + " in another folder now.",
              (isSingle ? "It was moved after an earlier conversion:\n\n"
                        : "They were moved after an earlier conversion:\n\n") +
                  describeFolders(files, host, "more file"),
              {"Leave Out", "Convert Again", "Cancel"}, [=](int choice) {
                  // If the moved files were all there was, leaving them out leaves no entries. The
                  // user is told so, and the answer becomes 2, as if the conversion were
                  // cancelled.
                  if (choice > 0 || !names->entries.empty())
                      return done(choice);
                  tell(host, "There is nothing left to convert.", "The existing files are kept.",
                       [done] { done(2); });
              });
}

// Otherwise, a memory card would be filled twice after a change of the naming pattern.
static void confirmSecondCopies(const CheckedFileNames &names, ZKTPanelHostBase *host,
                                std::function<void(bool start)> done)
{
    std::map<size_t, XStr> olderFiles;   // by source
    for (const ZKTCheckFileNamesEntry &entry : names->entries)
        if (!entry.olderFile.IsEmpty())
            olderFiles.emplace(entry.userData, entry.olderFile);
    if (olderFiles.empty() || !names->unnamedSources.IsEmpty())
        return done(true);
    ask(host, formatCount(std::ssize(olderFiles), "song") + " would be in the output folder twice.",
        "An earlier naming pattern gave other names, such as \"" +
            toQ(GetFileName(olderFiles.begin()->second)) +
            "\", and these files stay. To avoid that, cancel, and choose the earlier pattern, or delete "
            "these files before you convert again.",
        "Convert Anyway", done);
}

// The same could happen after titles were corrected, or with another format. Then the user may want both.
static void confirmFormerFiles(const CheckedFileNames &names, ZKTPanelHostBase *host,
                               std::function<void(bool start)> done)
{
    QStringList files;
    std::set<size_t> songs;   // each can have files of several encoders
    bool hasOtherFormat = false, hasDeletedSource = false;
    for (const ZKTCheckFileNamesEntry &entry : names->entries)
        if (!entry.formerFile.IsEmpty()) {
            // The files are listed one by one, but the question counts songs. A song that exists
            // in two formats gives two lines and the text for one song.
            files += toQ(HomeRelativeDisplayPath(entry.formerFile));
            songs.insert(entry.userData);
            hasOtherFormat |= GetFileExtension(entry.formerFile) != GetFileExtension(entry.destination);
            hasDeletedSource |= entry.isSourceDeleted;
        }
    if (files.isEmpty() || !names->unnamedSources.IsEmpty())
        return done(true);
    const bool isSingle = songs.size() == 1;
    // The cases can overlap, and the first that fits wins: a deleted source goes before another
    // format, and both go before changed tags, where only the number of songs matters.
    const char *const explanation =
        hasDeletedSource
            ? "Some were made from files that you have deleted since, and the new ones sound the "
              "same. Keep both if the old files belong to a mix that you still want. They are:\n\n"
        : hasOtherFormat
            ? "Since the last conversion, the format or the names have changed. If you replace the "
              "old files, they take their space until the end of this one, and what was changed in "
              "them is lost. They are:\n\n"
        : isSingle
            ? "Its tags or its folder have changed since the last conversion, and so its name. The old "
              "file is:\n\n"
            : "Their tags or folders have changed since the last conversion, and so their names. The "
              "old files are:\n\n";
    const QString replace = "Replace Old Files", keep = "Keep Both";
    // "Keep Both" comes first if the old files may be wanted for themselves, unless
    // hasReplacedFormerFiles is set. Otherwise "Replace Old Files" comes first.
    const bool mayWantBoth = (hasOtherFormat || hasDeletedSource) && !names->hasReplacedFormerFiles;
    const QStringList choices =
        mayWantBoth ? QStringList{keep, replace, "Cancel"} : QStringList{replace, keep, "Cancel"};
    askChoice(host, formatCount(std::ssize(songs), "song") + " would be in the output folder twice.",
              explanation + describeFolders(files, host, "more file"), choices, [=](int choice) {
                  // The order of the buttons varies, so the answer is compared by its text and not
                  // by its index. The flag is written into the shared result, where the later
                  // steps find it. Cancel sets it to false.
                  names->replacesFormerFiles = choices[choice] == replace;
                  done(choices[choice] != "Cancel");
              });
}

// The files of mixed discs would have to be sorted out by hand.
static void confirmMixedDiscs(const CheckedFileNames &names, ZKTPanelHostBase *host,
                              std::function<void(bool start)> done)
{
    const MixedDiscs &discs = names->mixedDiscs;
    if (discs.SourceFolders.empty() || !names->unnamedSources.IsEmpty())
        return done(true);
    QStringList folders;
    for (const XStr &folder : discs.SourceFolders)
        folders += toQ(HomeRelativeDisplayPath(RemoveTrailingSlashes(folder)));
    // The advice depends on whether the discs have numbers. Without them, the user has to enter
    // them in the tags first, and the naming pattern must use them as well.
    const QString advice =
        discs.HaveNumbers
            ? missingDiscNumberAdvice
            : "Their tags name the same album. Cancel, open each folder with \"Edit Tags\", in the Batch "
              "Converter or your file manager, and enter its number in \"Disc\". The naming pattern must "
              "contain the number, as \"Default CD Ripper Naming\" does.";
    ask(host, "Songs from several discs would be mixed in one folder.",
        advice + "\n\n" + describeFolders(folders, host), "Convert Anyway", done);
}

// Players would alternate between the albums, such as two that are called "Greatest Hits".
static void confirmMixedAlbums(const CheckedFileNames &names, ZKTPanelHostBase *host,
                               std::function<void(bool start)> done)
{
    if (names->mixedDiscs.AlbumArtists.empty() || !names->unnamedSources.IsEmpty())
        return done(true);
    QStringList folders;
    // Each folder gets one line with its artists, separated by commas, so that the user sees which
    // albums would meet there.
    for (const auto &[folder, artists] : names->mixedDiscs.AlbumArtists) {
        QStringList shown;
        for (const XStr &artist : artists)
            shown += toQ(artist);
        folders += toQ(HomeRelativeDisplayPath(RemoveTrailingSlashes(folder))) + ": " + shown.join(", ");
    }
    ask(host, "Albums of different artists would be mixed in one folder.",
        "They have the same title. To keep them apart, cancel, and add "
        "[IFVALUE]album artist,[album artist],[artist][]/ before [album] in the naming pattern, or choose "
        "\"Default CD Ripper Naming\".\n\n" +
            describeFolders(folders, host),
        "Convert Anyway", done);
}

// Patterns that begin with the artist give each singer of a sampler a folder. So does the one with which
// [Arrange Audio] starts.
static void confirmDividedAlbums(const CheckedFileNames &names, ZKTPanelHostBase *host,
                                 std::function<void(bool start)> done)
{
    if (names->dividedAlbums.empty() || !names->unnamedSources.IsEmpty())
        return done(true);
    QStringList albums;
    // A sampler whose songs would go to 14 folders gives a line such as "Hits: 14 folders". The
    // folders themselves are not named.
    for (const auto &[title, folders] : names->dividedAlbums)
        albums += QString("%1: %2 folders").arg(toQ(title)).arg(folders.size());
    const QString advice =
        "To keep them together, cancel, and choose a naming pattern that begins with the album artist, such "
        "as \"Default CD Ripper Naming\". If the songs have no album artist, open the album with \"Edit "
        "Tags\", in the Batch Converter or your file manager, and enter one for all of them, such as "
        "\"Various Artists\".";
    ask(host, "The songs of an album would go to several folders.",
        advice + "\n\n" + describeFolders(albums, host, "more album"), "Convert Anyway", done);
}

// Returns whether a playlist lacks songs that the encoder will write, in whatever format they are listed.
static bool lacksSongs(const XStr &playlist, const ZKTCheckFilenamesState &names, size_t encoder)
{
    // Both the listed and the new songs get their numbers from this one object, which makes the
    // numbers comparable. The extension is removed on both sides, so a listed song.mp3 also stands
    // for a new song.flac.
    FileNumbers numbers;
    std::set<size_t> listed;
    for (const XStr &song : ReadPlaylistFile(playlist))
        listed.insert(numbers.Of(RemoveFileExtension(song)));
    return std::ranges::any_of(names.entries, [&](const ZKTCheckFileNamesEntry &entry) {
        // Only the songs of the given encoder count. If no songs can be read from the playlist,
        // each of them is missing and the result is true.
        return entry.encoder == encoder &&
               !listed.contains(numbers.Of(RemoveFileExtension(entry.destination)));
    });
}

// Returns the effects of this kind that were chosen for an earlier conversion, and would change these songs.
static DSPChain findKeptEffects(const ConversionSetup &setup, const CheckedFileNames &names,
                                bool (*isOfKind)(const ChainEffect &))
{
    DSPChain kept;
    // A repeated run and names that could not be made give an empty chain, and an empty chain
    // means no question to the callers.
    if (setup.repeatsRun() || !names->unnamedSources.IsEmpty())
        return kept;
    for (const ZKTMultiEncEntry &output : names->encoders)
        for (const ChainEffect &effect : output.dspEffects)
            if (isOfKind(effect) && std::ranges::count(setup.keptEffects, effect) > 0 &&
                output.encoderDesc() && output.encoderDesc()->outputsFiles)
                kept.push_back(effect);
    return kept;
}

constexpr const char *KeptEffectAdvice =
    "That was chosen for an earlier conversion. To change it, cancel and remove the effect.";

// Nobody expects that a cut or the like which was meant for other songs goes on.
static void confirmKeptVersions(ConversionSetup &setup, const CheckedFileNames &names, ZKTPanelHostBase *host,
                                std::function<void(bool start)> done)
{
    const DSPChain kept = findKeptEffects(setup, names, makesOtherVersion);
    if (kept.empty())
        return done(true);
    QStringList effects;
    for (const ChainEffect &effect : kept)
        effects += '"' + toQ(effect.Path) + '"';
    effects.removeDuplicates();
    // One effect that does more than cut is enough for the general wording, since "cut off" would
    // then tell only half of it.
    const bool onlyCuts = std::ranges::all_of(kept, cutsSongs);
    ask(host,
        effects.join(" and ") +
            (onlyCuts ? " will cut off a part of each song." : " will change how each song sounds."),
        KeptEffectAdvice, onlyCuts ? "Convert and Cut" : "Convert and Change", [=, &setup](bool accepted) {
            // Accepted effects are no longer counted as kept, so this question doesn't return if
            // the names have to be checked again. Other kinds stay in the list for the questions
            // that follow. After a refusal nothing changes.
            if (accepted)
                std::erase_if(setup.keptEffects, makesOtherVersion);
            done(accepted);
        });
}

// The same holds for an album that was typed for other songs.
static void confirmKeptTags(ConversionSetup &setup, const CheckedFileNames &names, ZKTPanelHostBase *host,
                            std::function<void(bool start)> done)
{
    QStringList tags;
    // An effect can give several tags, and several encoders can have the same effect. The texts
    // are collected first and then freed of duplicates, so each tag is named once.
    for (const ChainEffect &effect : findKeptEffects(setup, names, givesSameTags))
        tags += describeSameTags(effect);
    tags.removeDuplicates();
    if (tags.isEmpty())
        return done(true);
    ask(host, "Each song will get " + tags.join(" and ") + ".", KeptEffectAdvice, "Convert and Tag",
        [=, &setup](bool accepted) {
            if (accepted)
                std::erase_if(setup.keptEffects, givesSameTags);
            done(accepted);
        });
}

// Otherwise, a playlist that the user once put together would grow with each conversion, or come back beside
// other songs. A batch profile asks only once, since it may be there to update a playlist. A repeated run has
// asked already.
static void confirmKeptPlaylists(ConversionSetup &setup, const CheckedFileNames &names,
                                 ZKTPanelHostBase *host, std::function<void(bool start)> done)
{
    if (setup.repeatsRun() || !names->unnamedSources.IsEmpty())
        return done(true);
    // This is the way on for all cases that don't end in a refusal, also when there was nothing to
    // ask. For a batch profile it stores the present effects as confirmed.
    const auto start = [&setup, done] {
        if (!setup.batchProfile().IsEmpty())   // if this fails, it only asks again
            (void)setup.config.setConfirmedEffects(findOneTimeEffects(*setup.config.activeProfile()));
        done(true);
    };
    std::vector<std::pair<XStr, size_t>> existing;   // with their encoders
    QStringList created;
    for (const ZKTCheckFileNamesEntry &entry : names->entries) {
        const DSPChain &effects = names->encoders[entry.encoder].dspEffects;
        // Entries are passed over if their encoder uses none of the kept effects. Their playlists
        // were not carried over from an earlier conversion.
        if (std::ranges::find_first_of(effects, setup.keptEffects) == effects.end())
            continue;
        // Playlists that exist are only candidates, since they may list all songs already. Those
        // that don't exist will be new, and that alone is a reason to ask.
        for (const XStr &path : entry.batchFiles)
            if (names->alreadyExists.contains(path))
                existing.emplace_back(path, entry.encoder);
            else
                created += '"' + toQ(GetFileName(path)) + '"';
    }
    created.removeDuplicates();   // one name can be in several folders
    if (existing.empty() && created.isEmpty())
        return start();
    // The existing playlists have to be read to see what they lack, so this is done in the
    // background. The question itself is asked in the returned function.
    runInBackground(host->currentPanel().get(), [=, &setup]() -> std::function<void()> {
        QStringList growing;
        for (const auto &[path, encoder] : existing)
            if (lacksSongs(path, *names, encoder))
                growing += '"' + toQ(GetFileName(path)) + '"';
        // An existing playlist that already has all songs of its encoder needs no question.
        if (growing.isEmpty() && created.isEmpty())
            return start;
        // If some playlists grow and others are new, the question names only those that grow,
        // because there a file of the user is changed.
        const QString question = growing.isEmpty()
                                     ? "These songs will also get the playlist " + created.join(" and ") + "."
                                     : "New songs will be added to " + growing.join(" and ") + ".";
        return [=, &setup] {
            ask(host, question,
                "That was chosen for an earlier conversion. To change it, cancel and edit the effect "
                "\"Playlist Writer\".",
                growing.isEmpty() ? "Convert and Write" : "Convert and Add", [=, &setup](bool accepted) {
                    if (!accepted)
                        return done(false);
                    // This clears the whole list, not just one kind. The questions about versions
                    // and tags come earlier in the chain and no longer need it.
                    setup.keptEffects.clear();
                    start();
                });
        };
    });
}

// Shows the panel that works out the names, and then settles what happens to moved files. Exactly
// one of done and cancelled is meant to follow an answer. The parameters are references, but the
// functions capture copies, since they run after this function has returned.
static void checkNames(const std::vector<SourceToConvert> &sources,
                       const std::vector<ZKTMultiEncEntry> &encoders, ZKTPanelHostBase *host,
                       const std::function<void(const CheckedFileNames &names)> &done,
                       const std::function<void()> &cancelled)
{
    const auto onChecked = [=](const CheckedFileNames &names) {
        askAboutMovedFiles(names, host, [=](int choice) {
            if (choice != 1)
                return choice == 0 ? done(names) : cancelled();
            // To convert moved files again, the names have to be worked out anew. The whole check
            // is repeated with copies of the sources that carry the flag, and with the same
            // callbacks.
            std::vector<SourceToConvert> repeated = sources;
            for (SourceToConvert &source : repeated)
                source.repeatsMovedFiles = true;
            checkNames(repeated, encoders, host, done, cancelled);
        });
    };
    host->setCurrentPanel(
        std::make_shared<ZKTCheckingFilenamesProgress>(sources, encoders, onChecked, cancelled));
}

void QXConvertContext::preConvertDone(ConversionSetup &setup, const PanelPtr &dialog)
{
    ZKTPanelHostBase *const host = dialog->host();
    const std::vector<ZKTMultiEncEntry> encoders = setup.config.activeProfile()->multiEncoders();
    // This last part doesn't use the setup any more. It has its own copies of the other files and
    // the batch profile, and it holds the dialog to be able to return to it.
    const auto onNamed = [host, dialog, otherFiles = setup.otherFiles,
                          batchProfile = setup.batchProfile()](const CheckedFileNames &names) {
        confirmFileNames(names, host, [=](bool start) {
            if (!start)
                return host->panelBacktraceTo(dialog);
            // The spec is taken only after the names are confirmed. The notes and playlists of the
            // other files are added here, because the name check doesn't get them.
            const auto spec = std::make_shared<QXConversionSpec>(names->takeSpec());
            spec->notes.Append(otherFiles.notes);
            spec->playlistsLeftOut = otherFiles.playlists;
            confirmSpace(spec, host, [=](bool start) {
                // Going back is still possible here, because no window has been told of a start.
                // The next attempt begins with a new check and gets a new spec.
                if (!start)
                    return host->panelBacktraceTo(dialog);
                if (auto *const batch = ZKTBatchConvertDialog::rootOf(host))
                    batch->onConversionStarted();
                // The cast is not checked, so the dialog passed to preConvertDone() must be a
                // ZKTPreConvertDialog.
                auto *const settings = static_cast<ZKTPreConvertDialog *>(dialog.get());
                settings->onConversionStarted();
                // The invoker is a log when convertAgain() has started this. For other panels the
                // cast gives null, and nothing is forgotten.
                if (auto *const log = dynamic_cast<ZKTStatusLogDialog *>(settings->invoker().get()))
                    log->forgetStored();
                // The spec is moved out of the shared pointer, so this must stay its last use.
                host->setCurrentPanel(std::make_shared<ZKTProgressDialog>(std::move(*spec), batchProfile));
            });
        });
    };
    const auto onChecked = [&setup, host, dialog, onNamed](const CheckedFileNames &names) {
        // Turns a next step into the callback that the confirm functions expect: true runs the
        // step, and false returns to the settings panel.
        const auto ifWanted = [=](std::function<void()> next) {
            return [=](bool start) { start ? next() : host->panelBacktraceTo(dialog); };
        };
        // While a question was open, the user may have deleted files that this run would skip, or added some.
        const auto askAboutExistingFiles = [=, &setup] {
            runInBackground(host->currentPanel().get(), [=, &setup] {
                const bool isOutdated = names->isOutdated();
                // If the files have changed, everything starts again with the sources of the
                // setup. Questions about kept effects that were accepted don't come back, as these
                // effects are no longer in the list, but questions about names can.
                return [=, &setup] { isOutdated ? preConvertDone(setup, dialog) : onNamed(names); };
            });
        };
        // The steps are defined from last to first, because each captures the next one by value.
        // They run the other way round: versions, tags, playlists, discs, album titles, divided
        // albums, numbers, second copies, former files, and then the test for outdated names. A
        // new question has to be linked in at both neighbours.
        const auto askAboutFormerFiles = [=] {
            confirmFormerFiles(names, host, ifWanted(askAboutExistingFiles));
        };
        const auto askAboutCopies = [=] { confirmSecondCopies(names, host, ifWanted(askAboutFormerFiles)); };
        const auto askAboutNumbers = [=] { confirmNumbers(names, host, ifWanted(askAboutCopies)); };
        const auto askAboutAlbums = [=] { confirmDividedAlbums(names, host, ifWanted(askAboutNumbers)); };
        const auto askAboutTitles = [=] { confirmMixedAlbums(names, host, ifWanted(askAboutAlbums)); };
        const auto askAboutDiscs = [=] { confirmMixedDiscs(names, host, ifWanted(askAboutTitles)); };
        const auto askAboutPlaylists = [=, &setup] {
            confirmKeptPlaylists(setup, names, host, ifWanted(askAboutDiscs));
        };
        const auto askAboutTags = [=, &setup] {
            confirmKeptTags(setup, names, host, ifWanted(askAboutPlaylists));
        };
        // The chain starts here. The effects come first: they can be judged without regard to
        // where the files go, and a refusal spares the user the questions about names.
        confirmKeptVersions(setup, names, host, ifWanted(askAboutTags));
    };
    const auto onSourcesChosen = [=](const std::vector<SourceToConvert> &sources) {
        checkNames(sources, encoders, host, onChecked, [host, dialog] { host->panelBacktraceTo(dialog); });
    };
    // This comes before the names are worked out, since sources that are left out must not take
    // part in the check for equal names.
    confirmEarlierOutputs(setup.checkedSources(), encoders, host, onSourcesChosen);
}

/*
 * Lets a window edit the current profile and tells it through signals when to refresh. A setter
 * writes to the profile, then emits changed(), and after a failed write storingFailed() as well.
 * The shown texts are snapshots of the stored settings: checkProfile() compares them with the
 * store to notice changes from elsewhere, and reload() renews them. An edit made here must
 * therefore renew its snapshot too, or it would look like a foreign one. Naming patterns, recent
 * folders and their bookmarks are kept in lists that all profiles share.
 */
#include "apps/ripper/state/profile_settings.h"

#include "core/application.h"
#include "core/files/files.h"
#include "platform/volumes.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/models/window_state.h"

#include <unistd.h>

namespace
{

constexpr std::wstring_view RecentFoldersValue = L"CDRipperRecentFolders";
constexpr std::wstring_view RecentBookmarksValue = L"CDRipperRecentFolderBookmarks";
constexpr size_t MaxRecentFolders = 10;

XStrList storedList(std::wstring_view name)
{
    XStrList list;
    XRegistry::GetStringList(list, name);
    return list;
}

XStrList rememberedNamings()
{
    XStrList patterns = storedList(ZKTFileNaming::ripperPatternsSetting);
    // This is the text that namingSelectedOption() shows when no naming applies, not a pattern
    // that could be used.
    patterns.RemoveAll(L"not required for encoder");
    patterns.RemoveAll(L"");
    if (!patterns.Find(CDRipperProfile::defaultNaming))
        patterns.Add(CDRipperProfile::defaultNaming);
    return patterns;
}

XStr shownNaming(const XStr &pattern)
{
    // The default pattern appears under a short name, which setNaming() has to translate back
    // before storing.
    return pattern == CDRipperProfile::defaultNaming ? XStr(ProfileSettings::shortDefaultNaming) : pattern;
}

XStrList writableVolumes()
{
    XStrList volumes;
    for (const std::string &volume : ListRemovableVolumes())
        if (access(volume.c_str(), W_OK) == 0)
            volumes.Add(PathFromOS(volume));
    return volumes;
}

}   // namespace

ProfileSettings::ProfileSettings()
    : profile_(CDRipperProfile::currentProfile()), shownEncoding_(encodingSettings()),
      shownLocation_(locationSettings()), shownTags_(tagSettings())
{
    rememberNaming();
    refreshVolumes();
}

void ProfileSettings::refreshVolumes()
{
    runInBackground(this, [this] {
        // The volumes are listed in the background function, and volumes_ is touched just in the
        // function that it returns. The exchange yields the old list, so changed() is emitted when
        // the two differ.
        return [this, volumes = writableVolumes()] {
            if (std::exchange(volumes_, volumes) != volumes)
                Q_EMIT changed();
        };
    });
}

XStr ProfileSettings::encodingSettings() const
{
    return XStrList{profile_.encoderName().c_str(), profile_.encoderArgsV2().strArgs.c_str(),
                    profile_.dspArgs().c_str()}
        .Join(L"\n");
}

XStr ProfileSettings::locationSettings() const
{
    // Compares the path as stored, without resolving the location.
    return profile_.fileNaming() + L"\n" + profile_.queryString(L"OutToPath");
}

XStr ProfileSettings::tagSettings() const
{
    return profile_.queryString(L"CustomTags") + L"\n" + profile_.queryString(L"WriteTagElements");
}

void ProfileSettings::emitChanged(bool stored)
{
    // Renewed here for all setters. Those that change the encoding renew shownEncoding_ themselves
    // before they call this.
    shownLocation_ = locationSettings();
    Q_EMIT changed();
    if (!stored)
        Q_EMIT storingFailed();
}

void ProfileSettings::setProfileName(const XStr &name)
{
    // Calling profiles() also fills in the defaults of a profile that was just created, before its
    // values are read below.
    if (!CDRipperProfile::profiles().Find(name))
        return;
    profile_ = CDRipperProfile(name);
    const bool stored = CDRipperProfile::setCurrentProfileTo(name);
    saveWindowState("CDRipperCurProfile", toQ(name));
    rememberNaming();
    reload();
    if (!stored)
        Q_EMIT storingFailed();
}

void ProfileSettings::reload()
{
    shownEncoding_ = encodingSettings();
    shownLocation_ = locationSettings();
    shownTags_ = tagSettings();
    Q_EMIT profileChanged();
    Q_EMIT encoderChanged();
    Q_EMIT changed();
}

void ProfileSettings::createProfile(const XStr &name, bool copyCurrent)
{
    if (CDRipperProfile::create(name, copyCurrent ? std::optional(profile_.profileName()) : std::nullopt))
        setProfileName(name);
    else
        emitChanged(false);
}

void ProfileSettings::deleteProfile()
{
    XStrList others = CDRipperProfile::storedNames();
    others.RemoveAll(profile_.profileName());
    // The last stored profile cannot be deleted, so there is always one to switch to.
    if (others.IsEmpty())
        return;
    if (profile_.deleteProfile())
        setProfileName(others[0]);
    else
        emitChanged(false);
}

bool ProfileSettings::checkProfile()
{
    // The result tells whether the profile still exists. Settings changed elsewhere are reloaded
    // and still return true; a change of the tags alone does not restart sinceRefresh_.
    if (profile_.exists()) {
        if (shownEncoding_ != encodingSettings() || shownLocation_ != locationSettings()) {
            reload();
            sinceRefresh_.start();
        } else if (shownTags_ != tagSettings()) {
            reload();
        }
        return true;
    }
    // Keep the name for the signal, because the next line replaces the profile.
    const QString deleted = toQ(profile_.profileName());
    profile_ = CDRipperProfile::currentProfile();
    reload();
    Q_EMIT profileWasDeleted(deleted);
    return false;
}

void ProfileSettings::setEncoderName(const XStr &name)
{
    const bool stored = profile_.setEncoderName(name);
    // Read back from the store before any signal, so that a slot calling checkProfile() finds no
    // difference. After a failed write the snapshot still matches what is stored.
    shownEncoding_ = encodingSettings();
    Q_EMIT encoderChanged();
    emitChanged(stored);
}

void ProfileSettings::setEncoderArgs(const QXEncoderArgs &args)
{
    const bool stored = profile_.setEncoderArgsV2(args);
    shownEncoding_ = encodingSettings();
    emitChanged(stored);
}

void ProfileSettings::setDspArgs(const XStr &chain)
{
    const bool stored = profile_.setDspArgs(chain);
    shownEncoding_ = encodingSettings();
    emitChanged(stored);
}

bool ProfileSettings::canChooseNaming() const
{
    const QXEncoderDesc *const encoder = profile_.encoder();
    return !encoder || !encoder->disableConvertToFolder;
}

XStrList ProfileSettings::namingOptions() const
{
    XStrList options;
    if (canChooseNaming())
        for (const XStr &pattern : rememberedNamings())
            options.Add(shownNaming(pattern));
    // For an encoder without a choice of naming, this is the whole list.
    options.Append({namingSelectedOption().c_str()}, false);
    return options;
}

XStr ProfileSettings::namingSelectedOption() const
{
    return canChooseNaming() ? shownNaming(profile_.fileNaming()) : L"not required for encoder";
}

void ProfileSettings::setNaming(const XStr &pattern)
{
    const bool stored = profile_.setFileNaming(
        pattern == shortDefaultNaming ? XStr(CDRipperProfile::defaultNaming) : pattern);
    rememberNaming();
    emitChanged(stored);
}

void ProfileSettings::rememberNaming()
{
    XStrList patterns = rememberedNamings();
    // Without this test, each change of profile would add its pattern again.
    if (patterns.Find(profile_.fileNaming()))
        return;
    patterns.Add(profile_.fileNaming());
    (void)XRegistry::SetStringList(patterns,
                                   ZKTFileNaming::ripperPatternsSetting);   // only a suggestion is lost
}

void ProfileSettings::resetRemovedNaming()
{
    // A pattern that is still in the list is kept and counts as success. The default is always in
    // that list, so it is never reset.
    emitChanged(rememberedNamings().Find(profile_.fileNaming()) ||
                profile_.setFileNaming(CDRipperProfile::defaultNaming));
}

XStr ProfileSettings::targetPathString() const
{
    XStr shown = profile_.targetPathURLPreview();
    // A folder inside the home folder is shown without the prefix: "~/Music" becomes "Music". The
    // length test keeps "~/" from turning into an empty text.
    if (AbbreviateHomePath(shown) && shown.Length() > 2)
        shown.ReplacePrefix(L"~/", L"");
    return shown;
}

XStrList ProfileSettings::targetPathOptions() const
{
    XStr music = RemoveTrailingSlashes(GetKnownFolder(KnownFolder::Music));
    if (AbbreviateHomePath(music))
        music.ReplacePrefix(L"~/", L"");
    XStrList options = {music.c_str()};
    options.Append(volumes_, false);
    options.Append(storedList(RecentFoldersValue), false);
    return options;
}

void ProfileSettings::setTargetPathString(const XStr &typed)
{
    // The current folder and the recent ones keep their bookmarks, which identify their volumes.
    auto location =
        ZKTLocationDescriptor::withRecentFolder(ResolveTypedFolder(typed), storedList(RecentBookmarksValue));
    // Input that yields no folder keeps the current one instead of clearing it.
    if (location.url().IsEmpty() || location.url() == profile_.targetPathURLPreview())
        location = profile_.targetLocation();
    location.acceptOtherDisk();
    // This stores even an unchanged folder, which marks it as chosen for the present encoder.
    // Confirming the folder thus stops earlierFolderOfFormat() from offering another one.
    emitChanged(profile_.setTargetLocation(location));
}

void ProfileSettings::setTargetPath(const XStr &folder)
{
    emitChanged(profile_.setTargetLocation(ZKTLocationDescriptor::withURL(folder)));
}

void ProfileSettings::rememberTargetPath()
{
    const XStr shown = targetPathString();
    XStrList recent = storedList(RecentFoldersValue);
    const XStrList oldBookmarks = storedList(RecentBookmarksValue);
    XStrList bookmarks = oldBookmarks;
    ZKTLocationDescriptor location = profile_.targetLocation();
    location.resolve();
    location.updateIn(bookmarks);
    // If the folder is already first and its bookmark is unchanged, there is nothing to write and
    // no signal to emit.
    if (!recent.IsEmpty() && recent[0] == shown && bookmarks == oldBookmarks)
        return;
    // Removing the folder before inserting it moves it to the front without a duplicate: A, B, C
    // with C in use becomes C, A, B. An eleventh folder pushes out the oldest.
    recent.RemoveAll(shown);
    recent.InsertAt(0, shown);
    while (recent.Count() > MaxRecentFolders)
        recent.RemoveAt(recent.Count() - 1);
    while (bookmarks.Count() > MaxRecentFolders)
        bookmarks.RemoveAt(bookmarks.Count() - 1);
    // Stores both lists together, so that the bookmarks do not fall behind the folders if a write
    // fails.
    XRegistryTransaction transaction;
    transaction.SetStringList(recent, RecentFoldersValue);
    transaction.SetStringList(bookmarks, RecentBookmarksValue);
    emitChanged(transaction.Commit());
}

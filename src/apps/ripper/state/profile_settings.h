#pragma once

#include "apps/ripper/state/profile.h"

#include <QElapsedTimer>
#include <QObject>

// The settings for the next rip of a window: the current profile, and the naming patterns and folders that
// the user can choose from.
class ProfileSettings : public QObject
{
    Q_OBJECT

public:
    static constexpr std::wstring_view shortDefaultNaming =
        L"[album artist]/[album]/[track] [artist] - [title]";

    ProfileSettings();

    const CDRipperProfile &profile() const { return profile_; }
    void setProfileName(const XStr &name);   // ignores unknown names
    void createProfile(const XStr &name, bool copyCurrent);
    void deleteProfile();   // deletes the current profile unless it is the only one
    // Changes to another profile and returns false if another window has deleted the current one. Otherwise,
    // the next setting would create it again with nothing else in it. If another window has changed its
    // encoder, effects, naming, folder or tags, the signals are emitted, so that this window shows them.
    bool checkProfile();
    // Returns false if checkProfile has just found such changes, except those of tags: the click that
    // activated the window may also have started the rip, before the user could see them.
    bool wereShown() const { return !sinceRefresh_.isValid() || sinceRefresh_.hasExpired(500); }

    void setEncoderName(const XStr &name);
    void setEncoderArgs(const QXEncoderArgs &args);
    void setDspArgs(const XStr &chain);

    // These functions use patterns as they are shown to the user: the default pattern has a short form.
    bool canChooseNaming() const;
    XStrList namingOptions() const;
    XStr namingSelectedOption() const;
    void setNaming(const XStr &pattern);
    // Call this after the user has edited the list of patterns. If the current pattern was removed, the
    // default one is used.
    void resetRemovedNaming();

    // Paths in the home folder are shown and entered relative to it.
    XStr targetPathString() const;
    XStrList targetPathOptions() const;
    void refreshVolumes();   // updates the removable disks among these options, in the background
    void setTargetPathString(const XStr &typed);
    void setTargetPath(const XStr &folder);
    void rememberTargetPath();   // moves the folder to the start of the recent folders

    void reload();   // call this after the options window has closed, since it may have changed the profile

Q_SIGNALS:
    void profileChanged();
    void profileWasDeleted(const QString &name);   // by another window
    void encoderChanged();                         // also emitted when the profile changes
    void changed();                                // emitted after every change, including the two above
    void storingFailed();

private:
    void rememberNaming();
    void emitChanged(bool stored);
    XStr encodingSettings() const;
    XStr locationSettings() const;
    XStr tagSettings() const;

    CDRipperProfile profile_;
    // The settings when this window last showed or changed them.
    XStr shownEncoding_;
    XStr shownLocation_;
    XStr shownTags_;
    QElapsedTimer sinceRefresh_;
    XStrList volumes_;
};

#pragma once

#include "apps/ripper/state/profile.h"

#include <QObject>

// The settings of a window's next rip: its current profile, and the choices offered for naming and folder.
class ProfileSettings : public QObject
{
    Q_OBJECT

public:
    static constexpr std::wstring_view shortDefaultNaming =
        L"[album artist]/[album]/[track] [artist] - [title]";

    ProfileSettings();

    const CDRipperProfile &profile() const { return profile_; }
    void setProfileName(const XStr &name);   // ignores an unknown one
    void createProfile(const XStr &name, bool copyCurrent);
    void deleteProfile();   // the current one, unless it is the last

    void setEncoderName(const XStr &name);
    void setEncoderArgs(const QXEncoderArgs &args);
    void setDspArgs(const XStr &chain);

    // Patterns are given and returned as they are shown: the default one in its short form.
    bool canChooseNaming() const;
    XStrList namingOptions() const;
    XStr namingSelectedOption() const;
    void setNaming(const XStr &pattern);
    // After the user has edited the remembered patterns: one that is gone gives way to the default.
    void dropForgottenNaming();

    // Folders below the home folder are shown and typed relative to it.
    XStr targetPathString() const;
    XStrList targetPathOptions() const;
    void setTargetPathString(const XStr &typed);
    void setTargetPath(const XStr &folder);
    void rememberTargetPath();   // puts it first among the recent folders

    void reload();   // after the options window, which may have changed the profile

Q_SIGNALS:
    void profileChanged();
    void encoderChanged();   // also with every other profile
    void changed();          // after any change, the two above included
    void storingFailed();

private:
    void rememberNaming();
    void announce(bool stored);

    CDRipperProfile profile_;
    XStrList volumes_;
};

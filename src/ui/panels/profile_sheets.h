#pragma once

#include "core/text/string_list.h"
#include "ui/toolkit/sheets.h"

class Label;
class QCheckBox;
class QLineEdit;

// Asks for the name of a new profile. Show one with runSheet, and read the name in the callback. Names are
// compared as the settings compare keys: without regard to the case.
class ProfileNameSheet : public Sheet
{
public:
    XStr profileName() const;   // without blanks at its ends

protected:
    explicit ProfileNameSheet(XStrList namesTaken);
    bool isBlank() const;
    bool isTaken() const { return namesTaken_.Find(profileName(), true); }

    QLineEdit *name_;
    Label *note_;
    QPushButton *create_;

private:
    XStrList namesTaken_;
};

// The converter's: a profile for one encoder.
class ZKTCreateProfile : public ProfileNameSheet
{
public:
    ZKTCreateProfile(const XStr &encoderName, XStrList namesTaken);
    void accept() override;
};

// The ripper's: a profile that may start as a copy of the current one.
class CDRipperCreateProfile : public ProfileNameSheet
{
public:
    CDRipperCreateProfile(const XStr &nameCopyFrom, XStrList existingProfiles);
    bool checkedCopyFrom() const;
    void accept() override;

private:
    bool validateProfileName();   // and says what is wrong

    QCheckBox *copy_;
};

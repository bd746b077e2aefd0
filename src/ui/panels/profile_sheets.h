#pragma once

#include "core/text/string_list.h"
#include "ui/toolkit/sheets.h"

class Label;
class QCheckBox;
class QLineEdit;

// Asks for the name of a new profile. Show it with runSheet, and read the name in the callback. Names are
// compared without regard to case, like keys of the settings.
class ProfileNameSheet : public Sheet
{
public:
    XStr profileName() const;   // without leading and trailing blanks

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

// Creates a profile of the converter for one encoder.
class ZKTCreateProfile : public ProfileNameSheet
{
public:
    ZKTCreateProfile(const XStr &encoderName, XStrList namesTaken);
    void accept() override;
};

// Creates a profile of the ripper, optionally as a copy of the current one.
class CDRipperCreateProfile : public ProfileNameSheet
{
public:
    CDRipperCreateProfile(const XStr &nameCopyFrom, XStrList existingProfiles);
    bool checkedCopyFrom() const;
    void accept() override;

private:
    bool validateProfileName();   // and shows what is wrong

    QCheckBox *copy_;
};

/*
 * Asks for the name of a new profile in one of two sheets, and lets only a usable name through.
 * The base lays out the name field, a note and a Create button that starts disabled. Each derived
 * sheet then connects the field's text to that button with a test of its own, and accept() tests
 * again before the sheet closes.
 */
#include "ui/panels/profile_sheets.h"

#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QLineEdit>

static constexpr const wchar_t *Placeholder = L"<type profile name>";
static constexpr const char *NameIsTaken = "Please choose another profile name.";

ProfileNameSheet::ProfileNameSheet(XStrList namesTaken)
    : Sheet("New Profile"), name_(new QLineEdit), note_(noteLabel()), namesTaken_(std::move(namesTaken))
{
    name_->setObjectName("profileName");
    name_->setPlaceholderText(toQ(Placeholder));
    note_->setObjectName("note");
    name_->setMinimumWidth(scaled(340));
    QVBoxLayout *column = columnLayout();
    column->addWidget(buddyLabel("Profile &name", name_));
    column->addWidget(name_);
    column->addWidget(note_);
    body()->addLayout(column);
    addCancelButton();
    create_ = addAcceptButton("Create");
    create_->setEnabled(false);
    setPreferredSize(420);
    name_->setFocus();
}

XStr ProfileNameSheet::profileName() const
{
    // Each test reads the name from here, so blanks at its ends make no difference: " Rock " is
    // taken if "Rock" is.
    return toX(name_->text().trimmed());
}

bool ProfileNameSheet::isBlank() const
{
    // The placeholder typed out as text counts as blank too, so it can't become the name of a
    // profile.
    return profileName().IsEmpty() || profileName() == Placeholder;
}

ZKTCreateProfile::ZKTCreateProfile(const XStr &encoderName, XStrList namesTaken)
    : ProfileNameSheet(std::move(namesTaken))
{
    note_->setText(QString("Keeps settings for '%1' under this name.").arg(toQ(encoderName)));
    body()->addStretch();
    connect(name_, &QLineEdit::textChanged, this, [this] { create_->setEnabled(!isBlank()); });
}

void ZKTCreateProfile::accept()
{
    // The button stays enabled for a taken name, which is reported here while the sheet stays
    // open.
    if (isTaken())
        tell(this, NameIsTaken);
    else if (!isBlank())
        Sheet::accept();
}

CDRipperCreateProfile::CDRipperCreateProfile(const XStr &nameCopyFrom, XStrList existingProfiles)
    : ProfileNameSheet(std::move(existingProfiles)),
      copy_(checkBox("copyFrom", "&Copy settings from " + escapeMnemonics(toQ(nameCopyFrom))))
{
    copy_->setChecked(true);
    body()->addWidget(copy_);
    body()->addStretch();
    connect(name_, &QLineEdit::textChanged, this, [this] { create_->setEnabled(validateProfileName()); });
    // No text has changed yet, so this call shows the first note. Its result can be ignored: the
    // name is blank, and the button is already disabled.
    validateProfileName();
}

bool CDRipperCreateProfile::checkedCopyFrom() const
{
    return copy_->isChecked();
}

// The name becomes part of a settings key, in which backslashes are separators.
bool CDRipperCreateProfile::validateProfileName()
{
    // The first fault found is the one shown. A blank name shows none, but still makes the result
    // false.
    const char *const fault = profileName().Contains(L"\\") ? "A name can't contain a backslash."
                              : isTaken()                   ? NameIsTaken
                                                            : nullptr;
    note_->setText(fault ? fault : "Keeps an encoder, a naming and options together.");
    note_->setTone(fault ? Tone::Bad : Tone::Secondary);
    return !fault && !isBlank();
}

void CDRipperCreateProfile::accept()
{
    if (validateProfileName())
        Sheet::accept();
}

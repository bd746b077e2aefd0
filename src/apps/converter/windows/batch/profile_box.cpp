/*
 * Fills a combo box with the stored batch profiles and two commands, and turns a choice in it into
 * calls of the session. The session holds the current profile, and its signal makes the box fill
 * itself again. Before another profile is chosen or created, the current one is saved. Where
 * checked folders or files could get lost, a question comes first, and the rest of the work waits
 * in its callback.
 */
#include "apps/converter/windows/batch/profile_box.h"

#include "core/application.h"
#include "core/files/files.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QLineEdit>

namespace
{

using Profile = ZKTBatchConverterProfile;
constexpr const wchar_t *CreateTitle = L"Create Profile";
constexpr const wchar_t *DeleteTitle = L"Delete Profile";

class ZKTChooseProfileName : public Sheet
{
public:
    ZKTChooseProfileName() : Sheet(toQ(CreateTitle))
    {
        name_->setObjectName("name");
        name_->setPlaceholderText("<profile name here>");
        copyCurrent->setObjectName("copyCurrent");
        copyCurrent->setChecked(true);   // else the songs would go to the folders of their sources, as AIFF
        saveSelection->setChecked(true);
        body()->setSpacing(scaled(Metrics::gap));
        body()->addWidget(buddyLabel("&Name", name_));
        for (QWidget *control : std::initializer_list<QWidget *>{name_, note_, copyCurrent, saveSelection})
            body()->addWidget(control);
        addCancelButton();
        QPushButton *const create = addAcceptButton("Create");
        create->setEnabled(false);
        // The note and the button follow each change of the text. An empty name shows no error,
        // but leaves the button off.
        connect(name_, &QLineEdit::textChanged, this, [this, create] {
            note_->setText(validationError());
            create->setEnabled(note_->text().isEmpty() && !value().IsEmpty());
        });
        // The box tells its items apart by their text alone. A profile named like a command or a
        // special entry could not be chosen.
        invalidValues_.Append({Profile::NoneSelected, Profile::LastUsed, CreateTitle, DeleteTitle});
        setPreferredSize(420);
    }

    // Gives the name in the form in which it is stored. The check for names that are taken uses
    // this form too, so it compares like with like.
    XStr value() const { return Profile::storedName(toX(name_->text())); }

    QCheckBox *const copyCurrent = new QCheckBox("Start with the &filters and converter settings in use");
    QCheckBox *const saveSelection = new QCheckBox("&Keep the checked folders and files in the profile");

private:
    QString validationError() const
    {
        if (name_->text().contains('/'))
            return "A name cannot contain \"/\".";
        return invalidValues_.Find(value(), true) ? "Please choose another profile name." : "";
    }

    QLineEdit *const name_ = new QLineEdit;
    Label *const note_ = new Label({}, Tone::Bad);
    XStrList invalidValues_ = Profile::listProfileNames();
};

}   // namespace

BatchProfileBox::BatchProfileBox(BatchSession &session) : session_(session)
{
    setObjectName("profile");
    setMinimumWidth(scaled(180));
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    // Qt emits activated() only for choices of the user. The changes that refresh() makes to the
    // current item therefore don't get to onActivated().
    connect(this, &QComboBox::activated, this, &BatchProfileBox::onActivated);
    connect(&session, &BatchSession::profileChanged, this, &BatchProfileBox::refresh);
    refresh();
}

void BatchProfileBox::refresh()
{
    XStrList names = Profile::listProfileNames();
    const XStr shown =
        session_.profileName().IsEmpty() ? XStr(Profile::NoneSelected) : session_.profileName();
    // The current name is added as well, since setCurrentText() can only select a text that is
    // among the items, unless the box is editable.
    names.Append({shown.c_str(), Profile::NoneSelected}, false);
    clear();
    addItems(toQ(names));
    insertSeparator(count());
    addCommand(toQ(CreateTitle));
    addCommand(toQ(DeleteTitle));
    setCurrentText(toQ(shown));
}

void BatchProfileBox::saveProfile(bool mayLoseSelection)
{
    // A success arms the report again. If saving fails twice, succeeds and then fails once more,
    // the user gets two messages, for the first and the last failure.
    if (session_.saveProfile(mayLoseSelection))
        hasReportedFailure_ = false;
    else if (const XStr reason = GetLastErrorText(); !std::exchange(hasReportedFailure_, true))
        AlertUser(L"The profile '" + session_.profileName() + L"' could not be saved: " + reason);
}

// A failed save doesn't keep next from running. It must not be empty, because it is called without
// a test, and because a filled afterAnswer_ is the sign that a question is open.
void BatchProfileBox::saveProfileAndThen(QWidget *parent, const std::function<void()> &next)
{
    if (!session_.mustAskBeforeSaving()) {
        saveProfile();
        return next();
    }
    // The box already shows the item that was clicked. This puts back the profile that is still in
    // use while the question is open.
    refresh();
    // If a question is open already, only the step after it is replaced. After requests for A and
    // then B, one answer leads to B.
    if (std::exchange(afterAnswer_, next))
        return;
    askChoice(
        parent, "Replace the selection in the profile '" + toQ(session_.profileName()) + "'?",
        "Some of its folders or files are no longer checked. If the profile keeps its old selection, that "
        "returns with its format and output folder when you choose it again.",
        {"Keep Old", "Save New", "Cancel"}, [this](int choice) {
            // The member is cleared before anything else, also for Cancel. Otherwise later
            // requests would take the question for open and wait for an answer that never comes.
            const std::function<void()> next = std::exchange(afterAnswer_, {});
            if (choice == 2)
                return;
            if (choice == 0)
                session_.keepStoredSelection();
            // Only "Save New" allows the stored selection to be lost. With "Keep Old", the session
            // was told just before to keep it.
            saveProfile(choice == 1);
            next();
        });
}

void BatchProfileBox::onActivated(int item)
{
    const XStr title = toX(itemText(item));
    if (title == CreateTitle)
        return createProfile();
    if (title == DeleteTitle)
        return deleteProfile();
    const XStr name = title == Profile::NoneSelected ? XStr() : title;
    if (name != session_.profileName())
        saveProfileAndThen(this, [this, name] { chooseProfile(name); });
    else if (session_.losesStoredSelection())
        chooseProfile(name);
}

void BatchProfileBox::chooseProfile(const XStr &name)
{
    if (!session_.losesSelectionTo(name))
        return session_.chooseProfile(name);
    refresh();
    ask(this, "Replace the checked folders and files?",
        "The profile '" + toQ(name) + "' has its own, and those that are checked now are in no profile.",
        "Replace", [this, name](bool accepted) {
            if (accepted)
                session_.chooseProfile(name);
        });
}

void BatchProfileBox::createProfile()
{
    refresh();
    auto *const sheet = new ZKTChooseProfileName;
    runSheet(sheet, this, [this, sheet](int accepted) {
        // The current profile is saved before the session creates the new one, so its latest
        // changes are kept even if that fails.
        if (accepted)
            saveProfile();
        if (accepted && !session_.createProfile(sheet->value(), sheet->copyCurrent->isChecked(),
                                                sheet->saveSelection->isChecked()))
            tell(this, "The profile could not be created.", toQ(GetLastErrorText()));
    });
}

void BatchProfileBox::deleteProfile()
{
    refresh();
    // Without a profile there is nothing to delete, and the command only sets the box back.
    if (session_.profileName().IsEmpty())
        return;
    askChoice(this, "Delete profile '" + toQ(session_.profileName()) + "' ?", {}, {"Yes", "No"},
              [this](int choice) {
                  if (choice == 0 && !session_.deleteProfile())
                      tell(this, "The profile could not be deleted.", toQ(GetLastErrorText()));
              });
}

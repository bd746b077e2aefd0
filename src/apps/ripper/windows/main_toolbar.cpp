/*
 * Builds the toolbar of the main window and keeps it in step with the session. The rip, eject,
 * refresh, options and menu buttons only emit signals, on which the main view acts, while a chosen
 * drive or profile goes directly to the session. refresh() sets the drive list and the enabled
 * states whenever the session changes, and refreshProfiles() fills the profile list again after a
 * change or a choice.
 */
#include "apps/ripper/windows/main_toolbar.h"

#include "ui/models/text.h"
#include "ui/panels/profile_sheets.h"
#include "ui/toolkit/command_combo_box.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/theme.h"

#include <QApplication>
#include <QKeyEvent>

namespace
{

// Kept as the data of an item in the profile box. ChooseProfile must stay 0, because a plain
// profile name has no data, and toInt() of an invalid QVariant gives 0.
enum ProfileCommand { ChooseProfile, CreateProfile, DeleteProfile };

template <class List>
List *newComboBox(const char *name, const QString &accessibleName, int width)
{
    auto *const box = new List;
    box->setObjectName(name);
    box->setAccessibleName(accessibleName);
    box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // The box can shrink to half of its full width. A width of 250 allows 125 to 250 scaled units.
    box->setMinimumWidth(scaled(width) / 2);
    box->setMaximumWidth(scaled(width));
    return box;
}

}   // namespace

MainToolbar::MainToolbar(RipperSession &session)
    : session_(session), rip_(primaryButton("rip", "&Rip", "disc")),
      drives_(newComboBox<QComboBox>("drive", "Drive", 250)),
      profiles_(newComboBox<CommandComboBox>("profile", "Profile", 172)),
      eject_(iconButton("eject", "Eject", "eject-fill")),
      refresh_(toolButton("refresh", "Refresh Metadata", "arrow-clockwise")),
      options_(toolButton("options", "&Options", "gear"))
{
    QToolButton *const menu = iconButton("menu", "More commands", "three-dots-vertical");
    Label *const profileLabel = buddyLabel("&Profile", profiles_);
    profileLabel->setTone(Tone::Secondary);
    rip_->setMinimumWidth(scaled(104));
    eject_->setShortcut(QKeySequence("Ctrl+E"));
    refresh_->setShortcut(Qt::Key_F5);   // the standard key of some desktops is Ctrl+R, which rips
    menu->setShortcut(QKeySequence("Ctrl+M"));
    row()->addWidget(rip_);
    row()->addWidget(drives_, 100);
    row()->addWidget(eject_);
    addSeparator();
    row()->addWidget(refresh_);
    row()->addStretch(1);
    row()->addWidget(profileLabel);
    row()->addWidget(profiles_, 100);
    row()->addWidget(options_);
    row()->addWidget(menu);

    connect(rip_, &QPushButton::clicked, this, &MainToolbar::ripRequested);
    connect(eject_, &QToolButton::clicked, this, &MainToolbar::ejectRequested);
    connect(refresh_, &QToolButton::clicked, this, &MainToolbar::refreshRequested);
    connect(options_, &QToolButton::clicked, this, &MainToolbar::optionsRequested);
    connect(menu, &QToolButton::clicked, this, [this, menu] { Q_EMIT menuRequested(menu); });
    // textActivated is emitted only for a choice by the user, so the changes that refresh() makes
    // to the list don't select a drive.
    connect(drives_, &QComboBox::textActivated, this,
            [this](const QString &name) { session_.selectDrive(toX(name)); });
    connect(profiles_, &QComboBox::activated, this, &MainToolbar::onProfileSelected);
    connect(&session, &RipperSession::changed, this, &MainToolbar::refresh);
    connect(&session.settings, &ProfileSettings::profileChanged, this, &MainToolbar::refreshProfiles);
    // The flag belongs to the function and flips on each timeout, so that the two icons alternate.
    connect(&blinkTimer_, &QTimer::timeout, this, [this, other = false]() mutable {
        refresh_->setIcon(icon((other = !other) ? "arrow-repeat" : "arrow-clockwise"));
    });
    // The filter is on the application, because keys go to the widget with the focus, not to the
    // toolbar.
    qApp->installEventFilter(this);
    refreshProfiles();
    refresh();
}

// In a text field, Ctrl+E would otherwise move the cursor to the end of the line, so that the disc stays in
// the drive after its title was typed.
bool MainToolbar::eventFilter(QObject *receiver, QEvent *event)
{
    // The order of the checks matters: the event is cast to a key event only after its type is
    // known, and the receiver only if it is a widget. Other windows keep their own use of the key.
    if (event->type() != QEvent::ShortcutOverride || !receiver->isWidgetType() ||
        static_cast<QWidget *>(receiver)->window() != window() ||
        static_cast<QKeyEvent *>(event)->keyCombination() != eject_->shortcut()[0])
        return false;
    event->ignore();   // the key press is then handled as a shortcut
    return true;
}

void MainToolbar::onProfileSelected(int index)
{
    const int command = profiles_->itemData(index).toInt();
    if (command == ChooseProfile)
        session_.settings.setProfileName(toX(profiles_->itemText(index)));
    else if (command == CreateProfile)
        askToCreateProfile();
    else
        askToDeleteProfile();
    // This runs while a sheet may still be open, and also helps if that is cancelled. The box
    // shows the current profile again instead of a command such as "[Create Profile]".
    refreshProfiles();
}

void MainToolbar::askToCreateProfile()
{
    auto *const sheet =
        new CDRipperCreateProfile(session_.settings.profile().profileName(), CDRipperProfile::storedNames());
    runSheet(sheet, this, [this, sheet](int result) {
        if (result == QDialog::Accepted)
            session_.settings.createProfile(sheet->profileName(), sheet->checkedCopyFrom());
    });
    closeWhenRipping(sheet);
}

void MainToolbar::askToDeleteProfile()
{
    QDialog *const question =
        ask(this, QString("Delete profile '%1'?").arg(toQ(session_.settings.profile().profileName())), {},
            "Delete", [this](bool accepted) {
                if (accepted)
                    session_.settings.deleteProfile();
            });
    closeWhenRipping(question);
}

// A rip that waits for the titles can start while the sheet is open. It uses the profile until it ends.
void MainToolbar::closeWhenRipping(QDialog *sheet)
{
    checkWhileOpen(sheet, [this, sheet] {
        if (session_.isRipping())
            sheet->reject();
    });
}

void MainToolbar::refreshProfiles()
{
    const XStrList names = CDRipperProfile::profiles();
    profiles_->clear();
    profiles_->addItems(toQ(names));
    profiles_->insertSeparator(profiles_->count());
    profiles_->addCommand("[Create Profile]", CreateProfile);
    // Deletion is offered only from two profiles on, so that one remains.
    if (names.Count() >= 2)
        profiles_->addCommand("[Delete Profile]", DeleteProfile);
    profiles_->setCurrentText(toQ(session_.settings.profile().profileName()));
}

void MainToolbar::refresh()
{
    const std::optional<CDDADrive> drive = session_.drive();
    // The list is filled anew on each change. Without a drive, the box holds a single line that
    // says why, and is disabled below.
    drives_->clear();
    if (drive) {
        drives_->addItems(toQ(session_.driveNames()));
        drives_->setCurrentText(toQ(drive->name()));
    } else {
        drives_->addItem(session_.isLookingForDisc()         ? "Looking for disc..."
                         : session_.driveToEject().IsEmpty() ? "No disc inserted."
                                                             : "No audio CD.");
    }
    drives_->setEnabled(drive && !session_.isLocked());
    // This depends on driveToEject(), not on the shown drive. A disc without audio can thus be
    // ejected while the box says "No audio CD."
    eject_->setEnabled(!session_.driveToEject().IsEmpty() && !session_.isRipping());
    rip_->setEnabled(session_.disc.trackList() && !session_.isLocked());
    refresh_->setEnabled(session_.canLookUp());
    // Restores the normal icon before the timer is stopped, so that the blinking can't leave the
    // other one behind. During a lookup, start() begins the 300 ms again, so each change of the
    // session delays the next flip.
    refresh_->setIcon(icon("arrow-clockwise"));
    if (session_.lookup.isRunning())
        blinkTimer_.start(300);
    else
        blinkTimer_.stop();
    options_->setEnabled(session_.canShowOptions());
    // The profile must not change during a rip, which reads its settings and writes its name into the tags.
    profiles_->setEnabled(!session_.isRipping());
}

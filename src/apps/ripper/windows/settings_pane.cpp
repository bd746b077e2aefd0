/*
 * Shows the settings of the current profile and writes each change by the user straight back to
 * the ProfileSettings of the session. Those settings may also be changed by another window, so the
 * pane follows their signals: encoderChanged reloads the encoder page and the effects through
 * showEncoder(), and changed updates folder and naming through refresh(). The session's own signal
 * also leads to refresh(), which shows or locks controls around a rip. Typed folder text is the
 * one value held back here, marked by isFolderEdited_ until commitFolder() stores it.
 */
#include "apps/ripper/windows/settings_pane.h"

#include "ui/models/text.h"
#include "ui/naming/naming_dialog.h"
#include "ui/naming/pattern_controls.h"
#include "ui/pages/effect_list_pane.h"
#include "ui/pages/encoder_page_host.h"
#include "ui/pages/encoder_picker.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QLineEdit>
#include <QRegularExpression>

static Label *sectionHeading(const QString &text, QWidget *buddy)
{
    Label *const label = buddyLabel(text, buddy);
    label->setFont(boldFont());
    return label;
}

// The main window uses most letters as mnemonics. If a letter is used twice, its shortcut only moves the
// focus and does not click the button.
static void clearMnemonics(const QWidget *page)
{
    // A double ampersand is a literal one and is put back by the captured group, while a single
    // one is dropped: "Cut && &Join" becomes "Cut && Join".
    static const QRegularExpression mark("(&&)|&");
    for (QAbstractButton *button : page->findChildren<QAbstractButton *>())
        button->setText(button->text().replace(mark, "\\1"));
    // In a label without a buddy an ampersand is ordinary text, so it is left alone.
    for (QLabel *label : page->findChildren<QLabel *>())
        if (label->buddy())
            label->setText(label->text().replace(mark, "\\1"));
}

SettingsPane::SettingsPane(RipperSession &session) : session_(session), settings_(session.settings)
{
    QVBoxLayout *const column = columnLayout(this, Metrics::tableMargin, Metrics::groupGap);
    column->addLayout(makeEncoderSection());
    column->addLayout(makeOutputSection());
    column->addWidget(
        effects_ = ZKTDSPListPane::newLite(PageContext::forRipper(settings_.profile().makeFileNaming())));
    column->addStretch();

    connect(effects_, &ZKTDSPListPane::changed, this,
            [this] { settings_.setDspArgs(effects_->dspEffectsString()); });
    connect(&settings_, &ProfileSettings::encoderChanged, this, &SettingsPane::showEncoder);
    connect(&settings_, &ProfileSettings::changed, this, &SettingsPane::refresh);
    connect(&session, &RipperSession::changed, this, &SettingsPane::refresh);
    // The signals report only later changes, so the initial state is loaded by hand. Both calls
    // need the controls of the two sections and the effect list.
    showEncoder();
    refresh();
}

QLayout *SettingsPane::makeEncoderSection()
{
    encoders_ = new QXEncoderPicker(this);
    encoderPage_ = new EncoderPageHost({}, this);
    connect(encoders_, &QXEncoderPicker::encoderChosen, this,
            [this](const QXEncoderDesc *encoder) { settings_.setEncoderName(encoder->name); });
    connect(encoderPage_, &EncoderPageHost::optionsChanged, this, [this](const XStr &options) {
        // The options then belong to the encoder still shown here. Storing them would give the
        // newly chosen encoder the arguments of another, so they are dropped and the page is
        // reloaded.
        if (encoders_->encoder() != settings_.profile().encoder())   // another window has chosen one
            return showEncoder();
        // Works on a copy of the current arguments, so that everything except the option string is
        // kept.
        QXEncoderArgs args = settings_.profile().encoderArgsV2();
        args.strArgs = options;
        settings_.setEncoderArgs(args);
    });
    // Beside the heading, so that no control moves when a rip starts or ends.
    nextRip_ = new Label("Changes apply to the next rip", Tone::Secondary);
    nextRip_->setObjectName("nextRip");
    nextRip_->setElideMode(Qt::ElideRight);
    QHBoxLayout *const heading = rowLayout();
    heading->addWidget(sectionHeading("Rip &To", encoders_), 1);
    heading->addWidget(nextRip_);
    QVBoxLayout *const section = columnLayout();
    section->addLayout(heading);
    section->addWidget(encoders_);
    section->addWidget(encoderPage_);
    return section;
}

QLayout *SettingsPane::makeOutputSection()
{
    folder_ = new QComboBox;
    folder_->setObjectName("folder");
    folder_->setEditable(true);
    // Completion would replace a partly typed path with a listed one. The list itself is filled
    // only by refresh(), hence NoInsert.
    folder_->setCompleter(nullptr);
    folder_->setInsertPolicy(QComboBox::NoInsert);
    naming_ = new PatternComboBox("naming");
    naming_->setAccessibleName("Naming");
    QToolButton *const choose = iconButton("chooseFolder", "Choose output folder", "folder2-open", true);
    QToolButton *const edit = iconButton("editNaming", "Edit the naming", "pencil", true);
    chooseFolder_ = choose;
    editNaming_ = edit;

    // textEdited comes only from typing, not from setEditText(), so refresh() can fill the box
    // without marking it as edited.
    connect(folder_->lineEdit(), &QLineEdit::textEdited, this, [this] { isFolderEdited_ = true; });
    connect(folder_->lineEdit(), &QLineEdit::editingFinished, this, &SettingsPane::commitFolder);
    // Picking a listed folder does not emit textEdited, so the flag is set here. Without it
    // commitFolder() would do nothing.
    connect(folder_, &QComboBox::activated, this, [this] {
        isFolderEdited_ = true;
        commitFolder();
    });
    // activated comes only from the user, so refilling the list in refresh() does not write a
    // pattern back.
    connect(naming_, &QComboBox::activated, this,
            [this](int index) { settings_.setNaming(toX(naming_->itemText(index))); });
    connect(choose, &QToolButton::clicked, this, &SettingsPane::chooseOutputFolder);
    connect(edit, &QToolButton::clicked, this, &SettingsPane::editNaming);

    QVBoxLayout *const section = columnLayout();
    section->addWidget(sectionHeading("Folder and &Naming", folder_));
    for (const auto &[list, button] : {std::pair<QComboBox *, QWidget *>{folder_, choose}, {naming_, edit}}) {
        // Keeps a long path or pattern from widening the whole pane.
        list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        QHBoxLayout *const row = rowLayout(nullptr, 0, 4);
        row->addWidget(list, 1);
        row->addWidget(button);
        section->addLayout(row);
    }
    return section;
}

// A card may have been inserted since, which the list of folders then offers.
void SettingsPane::enterEvent(QEnterEvent *event)
{
    settings_.refreshVolumes();
    QWidget::enterEvent(event);
}

bool SettingsPane::validate()
{
    // The rip itself checks whether the multi encoder has outputs. That message closes by itself.
    return settings_.profile().encoderName() == QXEncoderDesc::strMultiEncoder || encoderPage_->validate();
}

// May be called at any time, as it does nothing unless the text was edited. editingFinished, for
// example, also comes when the focus merely leaves the box.
void SettingsPane::commitFolder()
{
    // The flag is cleared before the folder is stored, because refresh() skips the folder box
    // while it is set and would not show the stored result.
    if (std::exchange(isFolderEdited_, false))
        settings_.setTargetPathString(toX(folder_->currentText()));
}

void SettingsPane::chooseOutputFolder()
{
    ::chooseOutputFolder(this, {"Choose output folder", settings_.profile().targetPathURLPreview()},
                         [this](const XStr &folder) {
                             // Without a folder the settings stay as they are.
                             if (folder.IsEmpty())
                                 return;
                             settings_.setTargetPath(folder);
                             // Takes no argument and so depends on the path having been set just
                             // before.
                             settings_.rememberTargetPath();
                         });
}

void SettingsPane::editNaming()
{
    const CDRipperProfile &profile = settings_.profile();
    ZKTDynamicNamingDialogV2_Context context{.allowSameFolder = false,
                                             .encoder = profile.encoderName(),
                                             .encoderSettings = profile.encoderArgsV2().strArgs,
                                             .dspEffectsString = profile.dspArgs()};
    // If there are several outputs, the first one supplies the extension. With none, the context
    // keeps its default.
    if (const std::vector<ZKTMultiEncEntry> outputs = profile.outputs(); !outputs.empty())
        context.encoderExtension = outputs[0].outputExtension();
    // The example name is made from the first track that is not an extra one. Without such a track
    // the dialog gets no track info from here.
    if (const std::vector<size_t> tracks = session_.disc.withoutExtraTracks(session_.disc.allTracks());
        !tracks.empty())
        context.exampleInfo = session_.disc.infoForNaming(tracks[0]);
    auto *const dialog = new ZKTDynamicNamingDialogV2(context);
    dialog->setCurPattern(profile.fileNaming());
    // The pattern is read from the dialog only if it was accepted, so cancelling changes nothing.
    runSheet(dialog, this, [this, dialog](int result) {
        if (result == QDialog::Accepted)
            settings_.setNaming(dialog->curPattern());
    });
}

void SettingsPane::showEncoder()
{
    const CDRipperProfile &profile = settings_.profile();
    // These process existing files, so they can't be used for a disc.
    const XStrList excluded = {L"[Arrange Audio]", L"[Audio Info]", L"[ReplayGain]", L"[Tag From Filename]",
                               L"[ID Tag Update]"};
    QXEncoderDesc::List offered = QXEncoderDesc::listEncoders(profile.encoder());
    // The profile's own encoder is kept even if it is on the excluded list, so that an existing
    // profile can still show its choice.
    std::erase_if(offered, [&](const QXEncoderDesc *encoder) {
        return encoder != profile.encoder() && excluded.Find(encoder->name);
    });
    encoders_->setEncoders(offered);
    // An encoder that the picker cannot select leaves it blank, rather than showing one that the
    // profile does not use.
    if (!encoders_->setEncoder(profile.encoderName()))
        encoders_->setCurrentIndex(-1);
    encoderPage_->setContext(PageContext::forRipper(profile.makeFileNaming()));
    encoderPage_->setEncoder(profile.encoderName(), profile.encoderArgsV2().strArgs);
    // Has to follow setEncoder() each time, since it changes only the buttons and labels that
    // exist at that moment.
    clearMnemonics(encoderPage_);
    effects_->setDspEffectsString(profile.dspArgs());
    effects_->onHostEncoder(profile.encoder());
}

void SettingsPane::refresh()
{
    nextRip_->setVisible(session_.isRipping());
    const bool usesFolder = settings_.canChooseNaming();
    // Signals can arrive while the user is typing, and clear() would also wipe the text in the
    // box. The folder is therefore left alone until the edit is committed.
    if (!isFolderEdited_) {
        folder_->clear();
        folder_->addItems(toQ(settings_.targetPathOptions()));
        folder_->setCurrentIndex(folder_->findText(toQ(settings_.targetPathString())));
        // The text is set separately because findText() gives -1 for a path that is not listed. If
        // no naming can be chosen, the box shows the selected naming option in place of a folder.
        folder_->setEditText(
            toQ(usesFolder ? settings_.targetPathString() : settings_.namingSelectedOption()));
    }
    naming_->clear();
    for (const XStr &pattern : settings_.namingOptions())
        naming_->addPattern(toQ(pattern));
    naming_->setCurrentText(toQ(settings_.namingSelectedOption()));
    // Only folder and naming are locked while a rip is pending. Encoder and effects stay usable,
    // as their changes count for the next rip.
    for (QWidget *control : std::initializer_list<QWidget *>{folder_, chooseFolder_, naming_, editNaming_})
        control->setEnabled(usesFolder && !session_.isRipPending());
}

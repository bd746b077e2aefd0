/*
 * Edits the output settings of the active profile and takes the user from there to a running
 * conversion. The encoder page, the effects pane and the location picker write their changes into
 * the shared ConversionSetup and report them to onOutputChanged, which keeps the naming context
 * and the typed destinations in step. Pressing Convert runs a chain of checks in which one step
 * calls the next, directly or after a question or a disk access: tags, root folder, changes of the
 * sources, destinations, deleted sources, songs finished earlier. The setup goes to
 * QXConvertContext at the end of that chain. Code that switches the active profile must call
 * showProfile afterwards, since the widgets hold copies of its values.
 */
#include "apps/converter/windows/conversion/pre_convert_dialog.h"

#include "apps/converter/windows/batch/batch_window.h"
#include "apps/converter/windows/commands.h"
#include "apps/converter/windows/conversion/context.h"
#include "apps/converter/windows/conversion/file_list_dialog.h"
#include "apps/converter/windows/conversion/profile_picker.h"
#include "apps/converter/windows/options/config_window.h"
#include "core/application.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"
#include "ui/naming/output_location_picker.h"
#include "ui/pages/effect_list_pane.h"
#include "ui/pages/encoder_page_host.h"
#include "ui/panels/profile_sheets.h"
#include "ui/tageditor/edit_tags.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QScrollArea>

#include <set>
#include <utility>

// Shared by makeFooter and resetConvertButton, so that the button gets exactly its first text back
// after it has shown that it waits for a disk.
constexpr const char *ConvertText = "&Convert";

// The other effects don't change the names of the files.
static DSPChain effectsOnNames(DSPChain chain)
{
    // The chain is a copy, so the profile keeps its other effects. Two results are equal if the
    // chains differ only in effects that are removed here.
    std::erase_if(chain,
                  [](const ChainEffect &effect) { return !effect.Path.Equals(L"ID Tag Processing", true); });
    return chain;
}

// The widgets must exist before the last two calls: makeHeading creates picker_ and listFiles_,
// makeSettings creates encoderPage_ and effects_, and makeFooter creates convert_. showProfile
// fills the first group of them and location_, while refreshFileCount sets the two buttons.
ZKTPreConvertDialog::ZKTPreConvertDialog(std::unique_ptr<ConversionSetup> setup, PanelPtr invoker)
    : setup_(std::move(setup)), invoker_(std::move(invoker))
{
    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addLayout(makeHeading());
    all->addWidget(makeSettings(), 1);

    QVBoxLayout *const destination = columnLayout();
    const int margin = scaled(Metrics::pageMargin);
    destination->setContentsMargins(margin, scaled(Metrics::groupGap), margin, margin);
    location_ = new ZKTOutputLocationPickerV2;
    Label *const heading = buddyLabel("&Output Location", location_);
    heading->setFont(boldFont());
    destination->addWidget(heading);
    destination->addWidget(location_);
    all->addLayout(destination);
    // The naming is stored in the output before keepLocation is called on the profile. The
    // argument true drops destinations that the user typed for the old location.
    connect(location_, &ZKTOutputLocationPickerV2::changed, this, [this] {
        setup_->output().fileNaming = location_->fileNaming();
        setup_->config.activeProfile()->keepLocation();
        setup_->hasNewLocation = true;
        onOutputChanged(true);
    });

    all->addWidget(makeFooter());
    showProfile();
    refreshFileCount();
}

QLayout *ZKTPreConvertDialog::makeHeading()
{
    picker_ = new ProfilePicker(setup_->config, setup_->inputExtensions());
    connect(picker_, &ProfilePicker::profileChosen, this, &ZKTPreConvertDialog::chooseProfile);
    connect(picker_, &ProfilePicker::createRequested, this, &ZKTPreConvertDialog::createProfile);
    connect(picker_, &ProfilePicker::deleteRequested, this, &ZKTPreConvertDialog::deleteProfile);
    Label *const title = buddyLabel("Convert &to", picker_);
    title->setFont(titleFont());

    listFiles_ = pushButton("listFiles", {}, "music-note-list");
    listFiles_->setToolTip("List & Rename Files");
    connect(listFiles_, &QPushButton::clicked, this, [this] {
        // The list is about to show data of the songs, so that data is brought up to date first.
        setup_->refreshInfos();
        // The list gets a reference to the setup, which this dialog owns and destroys, and also a
        // shared pointer to the dialog itself.
        host()->setCurrentPanel(std::make_shared<ZKTFileListDialog>(*setup_, shared_from_this()));
    });

    QHBoxLayout *const row = rowLayout(nullptr, 0, Metrics::groupGap);
    const int margin = scaled(Metrics::pageMargin);
    row->setContentsMargins(margin, scaled(Metrics::groupGap), margin, scaled(12));
    row->addWidget(title);
    row->addWidget(picker_);
    row->addStretch();
    row->addWidget(listFiles_);
    return row;
}

QWidget *ZKTPreConvertDialog::makeSettings()
{
    // Both panes take the first song as their example. Without entries, the example stays unset.
    PageContext context;
    if (!setup_->entries.empty())
        context.exampleSource = setup_->entries.front().source2.urlPerceived();
    encoderPage_ = new EncoderPageHost(context);
    // New encoder options change file names only if the naming contains encoder information.
    // Otherwise, destinations that the user has typed survive the change.
    connect(encoderPage_, &EncoderPageHost::optionsChanged, this, [this](const XStr &options) {
        setup_->output().encoderArgsV2.strArgs = options;
        onOutputChanged(setup_->output().fileNaming.usesEncoderInfo());
    });
    effects_ = new ZKTDSPListPane(context);
    // std::exchange stores the new chain in the output and returns the old one, so that both can
    // be compared. Changing an equalizer, for example, leaves the typed destinations alone, while
    // another ID Tag Processing clears them.
    connect(effects_, &ZKTDSPListPane::changed, this, [this] {
        DSPChain &effects = setup_->output().dspEffects;
        const DSPChain before = std::exchange(effects, effects_->dspEffects());
        onOutputChanged(effectsOnNames(before) != effectsOnNames(effects));
    });
    auto *const settings = new QWidget;
    QVBoxLayout *const column = columnLayout(settings, 0, Metrics::groupGap);
    column->setContentsMargins(scaled(Metrics::pageMargin), 0, scaled(Metrics::pageMargin), 0);
    // Only the encoder's page scrolls, so that the effects are always visible.
    column->addWidget(scrollArea(encoderPage_, ScrollAreaHeight::FitContent));
    column->addWidget(effects_, 1);
    return settings;
}

QWidget *ZKTPreConvertDialog::makeFooter()
{
    auto *const footer = new Footer;
    footer->addLeading(helpButton(panelHelpURL()));
    addRejectButton(footer, "cancel", "Cancel", [this] { panelCancel(); });
    convert_ = addPrimaryButton(footer, "convert", ConvertText, [this] { convert(); });
    // A check that takes 200 ms ends before the timer runs out, so the button doesn't flicker.
    // After 500 ms, the user is told why nothing seems to happen.
    slowDisk_.setSingleShot(true);
    slowDisk_.setInterval(500);
    connect(&slowDisk_, &QTimer::timeout, this, [this] { convert_->setText("Waiting for the Disk..."); });
    return footer;
}

QWidget *ZKTPreConvertDialog::panelInitialFirstResponder()
{
    return picker_;
}

// Loads the output of the active profile into the widgets, and reads naming and options back from
// them. So the profile holds what the widgets show, even if they haven't taken a value unchanged.
void ZKTPreConvertDialog::showProfile()
{
    ZKTMultiEncEntry &output = setup_->output();
    location_->setEncoder(output.encoderDesc());
    location_->setFileNaming(output.fileNaming);
    output.fileNaming = location_->fileNaming();
    encoderPage_->setEncoder(output.encoder, output.encoderArgsV2.strArgs);
    output.encoderArgsV2.strArgs = encoderPage_->options();
    effects_->setDspEffects(output.dspEffects);
    effects_->onHostEncoder(output.encoderDesc());
    // This must happen before the user edits anything: what the profile contains now comes from an
    // earlier conversion, and confirmSourceChange asks about it more strictly than about rules
    // that are added later.
    keptSourceChanges_ = findSourceChanges(*setup_->config.activeProfile(), true);
    setup_->keptEffects = findOneTimeEffects(*setup_->config.activeProfile());
    // What the configuration lists as confirmed doesn't count as a leftover of an earlier
    // conversion any more.
    for (const ChainEffect &effect : setup_->config.confirmedEffects())
        std::erase(setup_->keptEffects, effect);
    // Loading a profile isn't an edit of the names. If its naming differs from the one shown
    // before, onOutputChanged notices that by itself.
    onOutputChanged(false);
}

// Runs after every edit of the output and at the end of showProfile. Typed destinations fit only
// the names for which they were typed, so they are dropped if the caller says that names change,
// or if the naming differs from that of the last call.
void ZKTPreConvertDialog::onOutputChanged(bool changesNames)
{
    ZKTMultiEncEntry &output = setup_->output();
    // The variables depend on the encoder settings that have just changed, so they are updated
    // before the naming dialog gets its new context.
    output.updateNamingVariables();
    location_->setNamingDialogContext({
        .encoder = output.encoder,
        .encoderSettings = output.encoderArgsV2.strArgs,
        .encoderExtension = output.outputExtension(),
        .dspEffectsString = WriteDSPChain(output.dspEffects),
        .exampleURL = setup_->entries.empty() ? XStr() : setup_->entries.front().source2.urlPerceived(),
    });
    // Each format has its own output location, so choosing another format can also change the naming.
    const bool isOtherLocation = naming_ && !(*naming_ == output.fileNaming);
    // Has to follow the comparison above. During the first call, naming_ is still empty, so
    // opening the dialog doesn't clear destinations that came with the setup.
    naming_ = output.fileNaming;
    if (changesNames || isOtherLocation)
        setup_->clearTypedDestinations();
}

// Files may have been renamed or deleted while another panel was open. The flag isn't reset, so
// from now on each run of checkDestinations also looks for deleted sources. The count may differ
// because songs were unchecked meanwhile.
void ZKTPreConvertDialog::panelBeforeBacktraceFrom(ZKTPanel *)
{
    hasReturned_ = true;
    refreshFileCount();
}

// Convert is enabled only while at least one song is checked. The button of the list shows the
// special action of the first entry, if it has one, with its first letter in upper case.
// Otherwise, it shows the number of checked songs.
void ZKTPreConvertDialog::refreshFileCount()
{
    const size_t count = setup_->checkedCount();
    convert_->setEnabled(count > 0);
    QString action =
        setup_->entries.empty() ? QString() : toQ(setup_->entries.front().source2.specialActionDesc());
    if (!action.isEmpty())
        listFiles_->setText(action.replace(0, 1, action[0].toUpper()));
    else
        listFiles_->setText(count == 0 ? "No files" : formatCount(static_cast<int64_t>(count), "file"));
}

// Called before the active profile is switched or reloaded and when the dialog is left, because
// the edits exist only in memory until then. The picker keeps the focus, so that the user can go
// on choosing with the arrow keys.
void ZKTPreConvertDialog::saveProfile()
{
    if (QWidget *const edited = focusWidget(); edited && edited != picker_)
        edited->clearFocus();   // completes pending text input
    // If saving the profile fails, the recent list isn't tried, so there is one message, and the
    // error text still belongs to the step that failed.
    if (!setup_->config.activeProfile()->saveProfile() || !location_->saveToRecentList())
        AlertUser(L"The settings could not be saved: " + GetLastErrorText());
}

// The order matters: the old profile is saved while it is still active, then the new one becomes
// active, takes over the location, and is shown.
void ZKTPreConvertDialog::chooseProfile(const XStr &name)
{
    saveProfile();
    // A copy, not a reference, because output() refers to another profile after the switch.
    const ZKTFileNaming shown = setup_->output().fileNaming;
    (void)setup_->config.setActiveProfileName(name);   // only the next preselection is lost
    setup_->takeOverLocation(shown);
    showProfile();
    // The user has just chosen the task by its name, but not the hidden rules that it kept from an earlier
    // run. The effects of a profile may also be from an earlier run.
    if (const QXEncoderDesc *const encoder = setup_->output().encoderDesc();
        encoder && encoder->ignoresEffects)
        std::erase_if(keptSourceChanges_, [](const SourceChange &change) { return !change.isHidden; });
}

void ZKTPreConvertDialog::createProfile()
{
    // The user has selected a command in the list. Refreshing selects the active profile again, so
    // that the command doesn't stay there if the sheet is cancelled.
    picker_->refresh();
    const XStr encoder = setup_->output().encoder;
    // ProfilePicker recognises an item by its title alone, so a profile that was named like a
    // command or an encoder couldn't be told from it. Names of user profiles are taken only within
    // the same encoder.
    XStrList taken{ProfilePicker::CreateTitle, ProfilePicker::DeleteTitle};
    for (const QXEncoderDesc *other : QXEncoderDesc::listEncoders())
        taken.Add(other->name);
    for (const auto &profile : setup_->config.userProfiles())
        if (profile->output.encoder == encoder)
            taken.Add(profile->userProfileName());
    auto *const sheet = new ZKTCreateProfile(encoder, taken);
    runSheet(sheet, this, [this, sheet, encoder](int accepted) {
        if (!accepted)
            return;
        const ZKTProfile *const profile = setup_->config.newUserProfile(sheet->profileName(), encoder);
        if (!profile)   // some characters are replaced, so the sheet may not have noticed an equal name
            return tell(this, "Please choose another profile name.");
        // chooseProfile calls showProfile, which computes both lists anew, and then may drop some
        // of the changes. The copies bring back what was known about the profile that was active
        // before.
        const std::vector<SourceChange> kept = keptSourceChanges_;
        const DSPChain keptEffects = setup_->keptEffects;
        // Takes the name from the stored profile and not from the sheet, since some characters of
        // the typed one may have been replaced.
        chooseProfile(profile->profileName);
        keptSourceChanges_ = kept;   // the new profile has a copy of them
        setup_->keptEffects = keptEffects;
        // Saves the new profile, which is active by now. The call within chooseProfile has saved
        // the previous one.
        saveProfile();
        picker_->refresh();
    });
}

void ZKTPreConvertDialog::deleteProfile()
{
    // Replaces the selected command by the active profile, as in createProfile. If that is the
    // entry of an encoder and not a user profile, nothing else happens.
    picker_->refresh();
    if (!setup_->config.activeProfile()->isUserProfile())
        return;
    askChoice(this, "Delete profile '" + toQ(setup_->config.activeProfileName()) + "' ?", {}, {"Yes", "No"},
              [this](int choice) {
                  // The choice is an index into the list of answers, so 0 is "Yes".
                  if (choice != 0)
                      return;
                  ZKTConfig &config = setup_->config;
                  // Copied before the deletion, since the naming belongs to the profile that is
                  // about to vanish. Unlike chooseProfile, this doesn't save the profile first.
                  const ZKTFileNaming shown = setup_->output().fileNaming;
                  if (!config.deleteProfile(*config.activeProfile()))
                      return tell(this, "The profile could not be deleted.", toQ(GetLastErrorText()));
                  (void)config.setActiveProfileName(ZKTProfile::defaultProfileName);   // as above
                  setup_->takeOverLocation(shown);
                  // The picker must be refreshed after the default profile has become active,
                  // because it selects whatever is active, and still lists the deleted profile
                  // until then.
                  picker_->refresh();
                  showProfile();
              });
}

// Starts the chain of checks from the beginning. areTagsSaved calls this again when the tag
// editors are ready, so the later steps then see the current settings and files.
void ZKTPreConvertDialog::convert()
{
    // While the sheet waits for a tag editor, another call would open a second one.
    if (isWaitingForTags_)
        return;
    convert_->setFocus();   // completes pending text input
    const QXEncoderDesc *const encoder = setup_->output().encoderDesc();
    // areTagsSaved comes last since it can open a sheet or close editors, which would be pointless
    // with invalid options. If it returns false, this attempt ends here, and its callbacks may
    // start a new one.
    if (encoder && encoderPage_->validate() && areTagsSaved())
        findOtherDisk();
}

// Otherwise, the songs would be converted without the tags that the user has just typed. If a tag editor is
// still saving them, or asks whether to do so, the conversion continues after that.
bool ZKTPreConvertDialog::areTagsSaved()
{
    // An entry can consist of several files, so their paths are collected one by one. Only editors
    // that share at least one of them with the checked songs matter. Editors of other songs stay
    // open and aren't waited for.
    std::set<XStr> sources;
    for (const ZKTPreConvertEntry &entry : setup_->entries)
        if (entry.checked)
            for (const XStr &path : entry.source2.files())
                sources.insert(path);
    QList<ZKTPanelHostBase *> editors;
    for (ZKTPanelHostBase *const window : ZKTPanelHostBase::allInstances())
        if (auto *const editor = dynamic_cast<ZKTEditTags *>(window->currentPanel().get());
            editor && std::ranges::any_of(editor->context().paths(),
                                          [&](const XStr &path) { return sources.contains(path); }))
            editors << window;
    // An editor that is working is waited for before the others are asked to close. If two are
    // working, the sheet waits for the first, and the convert() call after that finds the second.
    const auto working = std::ranges::find_if(editors, &ZKTPanelHostBase::isCurrentPanelWorking);
    if (working != editors.end()) {
        isWaitingForTags_ = true;
        // The guarded pointer becomes null if the editor's window is destroyed, which also counts
        // as finished.
        waitWithSheet(
            this, "A tag editor is still working on these songs.",
            "The conversion starts when it has finished.",
            [editor = QPointer(*working)] { return !editor || !editor->isCurrentPanelWorking(); },
            [this](bool isSaved) {
                // Must be reset before convert(), which returns at once while it is set.
                isWaitingForTags_ = false;
                if (isSaved)
                    convert();
            });
        return false;
    }
    // The dialog may be gone by the time the callback runs, hence the guarded pointer. The
    // conversion also doesn't go on if the user has moved to another panel in the meantime.
    return canCloseHosts(editors, [self = QPointer(this)] {
        if (self && self->host() && self->host()->currentPanel().get() == self)
            self->convert();
    });
}

// Who has just chosen a task that moves files may not have looked at its root folder: the songs of a memory
// card would leave it, or those of the computer would all go to the card that was arranged before.
void ZKTPreConvertDialog::findOtherDisk()
{
    // An empty root means that there is nothing to ask about another disk. A root that the user
    // has accepted is replaced by an empty one, so pressing Convert again after a failed
    // destination check doesn't repeat that question. Another root, or none, replaces the
    // remembered one.
    const auto confirm = [this](const XStr &root) {
        confirmSourceChange(root == confirmedRoot_ ? XStr() : root, [this, root] {
            confirmedRoot_ = root;
            checkDestinations();
        });
    };
    const std::vector<SourceChange> changes = findSourceChanges(*setup_->config.activeProfile());
    const auto move = std::ranges::find_if(changes, &SourceChange::movesFiles);
    // Without a rule that moves files, there is no root folder to look for, and the disk isn't
    // touched.
    if (move == changes.end())
        return confirm({});
    // A set of folders instead of files keeps the check short: twelve songs of one album lead to
    // one folder.
    std::set<XStr> folders;
    for (const ZKTPreConvertEntry &entry : setup_->entries)
        if (entry.checked)
            folders.insert(GetParentFolder(entry.source2.urlPerceived()));
    slowDisk_.start();
    // The options are copied, because move points into a local vector that no longer exists when
    // the task runs. The button and the question are left to the posted function, since widgets
    // may only be used in the main thread.
    destinationCheck_.start([=, this, options = move->options](const BackgroundTask::Post &post) {
        const XStr root = findRootOnOtherDisk(folders, options);
        post([=, this] {
            resetConvertButton();
            confirm(root);
        });
    });
}

// Otherwise, who once tagged or deleted a few files would do the same to a whole collection the next time.
// This also holds for batch profiles, since the last one is preselected and keeps what was done with it. A
// task that was just chosen needs no question, unless it has hidden rules from an earlier run, songs leave
// their disk, names fit its pattern by chance and good tags are lost, or the pattern may have misspelt tags.
void ZKTPreConvertDialog::confirmSourceChange(const XStr &rootOnOtherDisk, std::function<void()> confirmed)
{
    // Changes that need no question are removed below, while the details for the others are
    // collected. What remains determines the statements and the text of the button.
    std::vector<SourceChange> changes = findSourceChanges(*setup_->config.activeProfile());
    QStringList details = {"These are your original files, not copies."};
    if (!rootOnOtherDisk.IsEmpty())
        details += "The root folder is on another disk:\n" + toQ(shortLine(rootOnOtherDisk, 80));
    XStrList keptRules;
    // The function returns true for a change that needs no question. It also fills keptRules and
    // details, which is possible because it is called once for each change.
    std::erase_if(changes, [&](const SourceChange &change) {
        const bool isKept = std::ranges::find(keptSourceChanges_, change) != keptSourceChanges_.end();
        if (!change.readsNames) {
            if (isKept && !change.rule.IsEmpty())
                keptRules.Add(shortLine(change.rule, 80));
            // A rule that was chosen just now is dropped here, unless it moves files and there is
            // a root on another disk. A kept rule always stays, and so leads to a question.
            return !isKept && (!change.movesFiles || rootOnOtherDisk.IsEmpty());
        }
        // Suppose that 12 names fit the pattern. A kept rule then asks. A new one doesn't if it
        // removes no other tags, the songs have no tags of their own to report, and nothing is
        // replaced or unread, but a single replaced tag is enough for a question.
        const TagsFromNames found = findTagsFromNames(*setup_, change.options);
        // If no name fits, nothing will change, and the log will say why.
        const bool isAsked = isKept || found.removesOthers || !found.ownTags.isEmpty()
                                 ? found.count > 0
                                 : found.replaced + found.unread > 0;
        for (const QString &text : {found.ownTags, found.example})
            if (isAsked && !text.isEmpty())
                details += text;
        return !isAsked;
    });
    if (changes.empty())
        return confirmed();
    if (!keptRules.IsEmpty())
        details += "Kept from an earlier conversion:\n" + firstLines(keptRules);
    // Counts files and not entries: two entries with one file each and one with ten make twelve.
    int64_t files = 0;
    for (const ZKTPreConvertEntry &entry : setup_->entries)
        if (entry.checked)
            files += entry.source2.files().Count();
    QStringList statements;
    for (const SourceChange &change : changes)
        statements += change.statement.arg(formatCount(files, "file"));
    // Two rules can result in the same statement. If one statement remains, the button names its
    // action. With several, no single action would describe them, so the text is general.
    statements.removeDuplicates();
    ask(this, statements.join('\n'), details.join("\n\n"),
        statements.size() == 1 ? changes[0].action : "Convert Anyway",
        [this, confirmed, changes](bool accepted) {
            if (!accepted)
                return;
            // What the user has accepted no longer counts as kept. If a later step fails and
            // Convert is pressed again, these rules are treated like ones that were chosen here.
            std::erase_if(keptSourceChanges_, [&](const SourceChange &kept) {
                return std::ranges::find(changes, kept) != changes.end();
            });
            confirmed();
        });
}

// This happens in the background, because the volume of a destination may have to be mounted first.
void ZKTPreConvertDialog::checkDestinations()
{
    // Collects on this thread what the background task needs, so that the task works with its own
    // copies and doesn't read the setup while the user can change it.
    std::vector<ZKTLocationDescriptor> destinations;
    std::vector<ZKTMultiEncEntry> outputs;
    const bool changesSources = editsSources(*setup_->config.activeProfile());
    bool writesBeside = false;
    // A profile can have several encoders with a destination each. Those that write no files are
    // skipped. For output beside the sources, the source folders are examined instead of a
    // destination.
    for (const ZKTMultiEncEntry &output : setup_->config.activeProfile()->multiEncoders()) {
        const ZKTFileNaming &naming = output.fileNaming;
        if (!output.encoderDesc() || !output.encoderDesc()->outputsFiles)
            continue;
        outputs.push_back(output);
        if (naming.isSameFolder())
            writesBeside = true;
        else if (naming.destination)
            destinations.push_back(*naming.destination);
    }
    // Stays empty if nothing is written beside the sources and they aren't changed. The write
    // protection of their disks doesn't matter then.
    std::set<XStr> sourceFolders;
    for (const ZKTPreConvertEntry &entry : setup_->entries)
        if (entry.checked && (writesBeside || changesSources))
            sourceFolders.insert(GetParentFolder(entry.source2.urlPerceived()));
    // The last step of the chain, reached directly or after the remaining questions. It passes the
    // setup by reference, together with a shared pointer to this dialog.
    const auto start = [this] { QXConvertContext::preConvertDone(*setup_, shared_from_this()); };
    // Without files to write or to change, there is no disk that could be missing.
    if (outputs.empty() && !changesSources)
        return start();

    // Empty unless the setup repeats an earlier run, since the questions about finished songs
    // concern only such runs.
    const std::vector<SourceToConvert> repeatedRun =
        setup_->repeatsRun() ? setup_->checkedSources() : std::vector<SourceToConvert>();
    // Stays empty until the user has come back from another panel. Before that, the list of songs
    // counts as fresh.
    std::vector<QXConvertSource> listedBefore;
    for (const ZKTPreConvertEntry &entry : setup_->entries)
        if (hasReturned_ && entry.checked)
            listedBefore.push_back(entry.source2);
    slowDisk_.start();
    // The lambda is mutable because it may append a source folder to its own copy of the
    // destinations.
    destinationCheck_.start([=, this](const BackgroundTask::Post &post) mutable {
        // If only some songs are on such a disk, the others are still converted.
        const bool canWriteThere = std::ranges::any_of(sourceFolders, [](const XStr &folder) {
            return !ZKTLocationDescriptor::withURL(folder).isWriteProtected();
        });
        QString problem, advice;
        // The test for an empty set is needed, because any_of returns false for it, which would
        // look like a write-protected disk. With one folder on a locked card and one on a hard
        // disk, any_of is true, and the conversion goes on.
        if (!sourceFolders.empty() && !canWriteThere) {
            if (changesSources) {
                problem = "The original files can't be changed.";
                advice = "Their disk is write-protected.";
            } else {
                // One folder is enough, since none of them can be written to. The loop below then
                // words the message as for any other destination.
                destinations.push_back(ZKTLocationDescriptor::withURL(*sourceFolders.begin()));
            }
        }
        // Stops at the first folder that is missing or write-protected. Write protection is
        // queried only if the folder is reachable. Its message replaces one about the original
        // files.
        for (ZKTLocationDescriptor &folder : destinations) {
            const bool isMissing = !folder.isReachable();
            if (!isMissing && !folder.isWriteProtected())
                continue;
            problem = "Could not access destination folder:\n" + toQ(folder.friendlyName());
            advice = isMissing ? toQ(folder.missingDiskAdvice()) : "Its disk is write-protected.";
            break;
        }
        // The assignment within the condition runs only while there is no problem, so it can't
        // overwrite the advice that belongs to an earlier one.
        for (const ZKTMultiEncEntry &output : outputs)
            if (problem.isEmpty() && !(advice = toQ(output.explainMissingPlaylistFolder())).isEmpty())
                problem = "The folder for the playlist is missing.";
        // The captured results are computed when this function is created, which is still in the
        // background. Only the questions are left for the main thread.
        post([=, this, deleted = findDeletedSources(listedBefore),
              elsewhere = findSourcesFinishedElsewhere(repeatedRun, outputs),
              otherwise = findSourcesFinishedOtherwise(repeatedRun, outputs),
              lackGain = staysWithoutReplayGain(repeatedRun, outputs)] {
            resetConvertButton();
            if (!problem.isEmpty())
                return tell(this, problem, advice);
            // Deleted sources come first, as they reduce what is converted. After that, at most
            // one of the other two questions follows: songs missing from the output folder take
            // precedence over songs with other settings.
            confirmDeletedSources(deleted, [=, this] {
                elsewhere.empty() ? confirmEarlierSettings(otherwise, lackGain, start)
                                  : confirmFinishedSources(elsewhere, start);
            });
        });
    });
}

// A question about songs that are there twice leads many users to delete some of them, and to start again.
void ZKTPreConvertDialog::confirmDeletedSources(const std::set<XStr> &deleted,
                                                std::function<void()> confirmed)
{
    // If all checked songs are gone, "Convert the Others" would leave nothing to convert, so there
    // is no question.
    if (deleted.empty() || deleted.size() == setup_->checkedCount())
        return confirmed();
    ask(this, "Files that are no longer there: " + QString::number(deleted.size()) + ".",
        "If you have renamed or moved them, cancel and choose them again.", "Convert the Others",
        [=, this](bool accepted) {
            if (!accepted)
                return;
            // The entries are only unchecked, so they stay in the list. An entry that the user had
            // unchecked before remains so.
            for (ZKTPreConvertEntry &entry : setup_->entries)
                entry.checked = entry.checked && !deleted.contains(entry.source2.urlPerceived());
            refreshFileCount();
            confirmed();
        });
}

// Otherwise, who continues with an empty disk because the first one was full would get only the rest there.
// If some songs are there, the user has probably deleted the others to make space.
void ZKTPreConvertDialog::confirmFinishedSources(const std::vector<QXConvertSource> &elsewhere,
                                                 std::function<void()> confirmed)
{
    // If 10 checked songs were finished earlier and 10 are missing now, they are probably on
    // another disk, and converting them is offered first. If only 3 of the 10 are missing, leaving
    // them out is offered first.
    const bool areAllElsewhere =
        std::ssize(elsewhere) == std::ranges::count_if(setup_->checkedSources(), [](const auto &source) {
            return !source.finished.empty();
        });
    offerFinishedSources(
        elsewhere,
        "The output folder lacks " + formatCount(std::ssize(elsewhere), "song") + " of this conversion.",
        areAllElsewhere ? "What was converted earlier may be on another disk or in another folder."
                        : "They were converted earlier, and may have been deleted since.",
        areAllElsewhere, std::move(confirmed));
}

// Otherwise, who stops a conversion to correct the format or the names would get both.
void ZKTPreConvertDialog::confirmEarlierSettings(const std::vector<QXConvertSource> &finished,
                                                 bool lackReplayGain, std::function<void()> confirmed)
{
    if (finished.empty())
        return confirmed();
    offerFinishedSources(
        finished,
        QString("Some songs of this conversion have another format or other names: %1.").arg(finished.size()),
        QString("They were finished before the settings were changed.") +
            (lackReplayGain ? " They have no ReplayGain yet, and won't get any without that effect." : ""),
        false, std::move(confirmed));
}

// The order of the choices depends on the default, so the answer is recognised by its text and not
// by its index. Leaving the songs out needs no step of its own, since they aren't in the
// conversion unless they are added here.
void ZKTPreConvertDialog::offerFinishedSources(const std::vector<QXConvertSource> &finished,
                                               const QString &question, const QString &explanation,
                                               bool convertsByDefault, std::function<void()> confirmed)
{
    const QString convert = "Convert Them, Too", leaveOut = "Leave Them Out";
    const QStringList choices = convertsByDefault ? QStringList{convert, leaveOut, "Cancel"}
                                                  : QStringList{leaveOut, convert, "Cancel"};
    askChoice(this, question, explanation, choices, [=, this](int choice) {
        if (choices[choice] == "Cancel")
            return;
        if (choices[choice] == convert)
            setup_->addFinishedSources(finished);
        // Added songs may change the number of files, which the button must show before the
        // conversion starts.
        refreshFileCount();
        confirmed();
    });
}

// Until then, the user can still cancel it, and use another location for this format.
void ZKTPreConvertDialog::onConversionStarted()
{
    setup_->config.activeProfile()->keepLocation();
    saveProfile();
}

void ZKTPreConvertDialog::resetConvertButton()
{
    // The timer must be stopped first. Otherwise, it could still put the waiting text on the
    // button after the check has ended.
    slowDisk_.stop();
    convert_->setText(ConvertText);
}

// The lists are refreshed afterwards, since the options determine which encoders and profiles they contain.
void ZKTPreConvertDialog::panelConfigure()
{
    // The edits must be on disk before the sheet closes, since the configuration is then loaded
    // again and would otherwise lack them.
    saveProfile();
    runSheet(new ZKTConfigPanel, this, [this](int) {
        // The picker and the widgets show values of the old configuration until they are updated,
        // in this order: reload, list, then profile.
        setup_->reloadConfig();
        picker_->refresh();
        showProfile();
    });
}

void ZKTPreConvertDialog::panelWillClose()
{
    // A check that is still running must not continue to its questions, or to the conversion,
    // after the dialog has closed. The button is reset here because the cancelled check won't do
    // it.
    destinationCheck_.cancel();
    resetConvertButton();
    saveProfile();
}

void ZKTPreConvertDialog::panelCancel()
{
    // Gives the chosen files back to the batch window, if the dialog was opened within one, so
    // that they aren't lost with this setup.
    if (auto *const batch = ZKTBatchConvertDialog::rootOf(host()))
        batch->fileChoices = setup_->fileChoices();
    // Without an invoker, there is no panel to return to.
    if (invoker_)
        host()->panelBacktraceTo(invoker_);
    else
        host()->returnToRootOrClose();
}

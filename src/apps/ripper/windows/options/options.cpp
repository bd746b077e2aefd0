/*
 * Builds the options window of a profile and makes sure that only one is open at a time. Pages are
 * built by callbacks, and page() can be null before that. The drive is shared state in target_: it
 * comes from the caller, from the first disc found or from a search in the background, and
 * selectDrive() passes it on to the pages that exist. The ripping method chosen on the first page
 * decides which of the method pages is enabled.
 */
#include "apps/ripper/windows/options/options.h"

#include "apps/ripper/state/drives.h"
#include "apps/ripper/state/options/tables.h"
#include "apps/ripper/windows/main_view.h"
#include "apps/ripper/windows/options/detection.h"
#include "apps/ripper/windows/options/metadata_options.h"
#include "apps/ripper/windows/options/offset_controls.h"
#include "apps/ripper/windows/options/page.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/naming/replacement_dialog.h"
#include "ui/naming/saved_namings_dialog.h"
#include "ui/panels/codec_settings.h"
#include "ui/panels/diagnostics_settings.h"
#include "ui/panels/internet_settings.h"
#include "ui/panels/tagging_settings.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"

#include <QPointer>

namespace
{

class CDRipperOptions : public OptionsWindow
{
public:
    explicit CDRipperOptions(OptionsTarget target);
    void reject() override;

private:
    // The first three pages have the same order as the values of "RippingMethod".
    enum Page { Method, Secure, PlayerEmulation, Internet };

    OptionsPage *makeMethodPage();
    OptionsPage *makeMethodSettingsPage(PageTable table, const wchar_t *c2Option);
    QWidget *makeSheetButtons();
    void onMetaOptions();
    void selectInsertedDrive();
    void selectDrive(const CDDADrive &drive);

    OptionsTarget target_;
    WatchedDrives drives_;
    // Null until the method page has been built.
    OffsetControls *offset_ = nullptr;
};

// The title of the window names a single profile.
QXPanelCommit *withScopeNote(QXPanelCommit *page)
{
    // The page must have a QVBoxLayout, since the cast is not checked.
    static_cast<QVBoxLayout *>(page->layout())
        ->insertWidget(0, noteLabel("The settings on this page hold for all profiles."));
    return page;
}

CDRipperOptions::CDRipperOptions(OptionsTarget target)
    : OptionsWindow("Options: " + toQ(target.profile.profileName())), target_(std::move(target))
{
    // Runs before the pages exist, so that the first one is built with the drive already in place.
    selectInsertedDrive();
    // The pages are added in the order of Page, whose values serve as their indexes.
    addPage("Ripping Method", "disc", [this] { return makeMethodPage(); });
    addPage("Secure", "shield-check", [this] { return makeMethodSettingsPage(secureOptions(), L"UseC2"); });
    addPage("DbD", "bandaid",
            [this] { return makeMethodSettingsPage(playerEmulationOptions(), L"DbDInterpolate"); });
    addPage("Internet", "globe2", [] { return withScopeNote(new QXInternetSettings); });
    addPage("Codecs", "file-earmark-music",
            [] { return withScopeNote(new ZKTConfigPanelCodecs({.showDecodingOptions = false})); });
    addPage("Tagging", "tags", [] { return withScopeNote(new ZKTConfigPanelTagging); });
    addPage("Diagnostics", "activity", [] { return withScopeNote(new ZKTConfigPanelDiagnostics(false)); });
    // Must come before page(Method) is used below, because showing the page creates it.
    showPage(Method);
    addAcceptButton("Close");
    setPreferredSize(1000, 670);

    const Form &form = static_cast<OptionsPage *>(page(Method))->form();
    const auto enableMethodPages = [this, &form] {
        // The option is compared with the page index: 1 enables Secure, 2 enables DbD, and 0
        // disables both.
        for (const Page method : {Secure, PlayerEmulation})
            setPageEnabled(method, form.values()[L"RippingMethod"].integer() == method);
    };
    enableMethodPages();
    connect(&form, &Form::changed, this, enableMethodPages);
    connect(&form, &Form::buttonClicked, this,
            [this, &form] { showPage(static_cast<int>(form.values()[L"RippingMethod"].integer())); });
    connect(&drives_, &WatchedDrives::changed, this, &CDRipperOptions::selectInsertedDrive);
    if (!target_.drive)
        runInBackground(this, [this] {
            return [this, drive = CDDA::anyDrive()] {
                // A disc may have been found during the search, and its drive takes precedence.
                if (drive && !target_.drive)
                    selectDrive(*drive);
            };
        });
}

void CDRipperOptions::reject()
{
    // QDialog calls reject() for Escape and the close box, so leaving that way also goes through
    // acceptOrDiscard().
    acceptOrDiscard();
}

OptionsPage *CDRipperOptions::makeMethodPage()
{
    auto *const method = new OptionsPage(methodOptions(), target_);
    method->form().setGroupColumns(2);
    // offset_ is set here, which from then on lets selectDrive() reach the pages.
    method->form().setCustomWidget(L"offset", offset_ = new OffsetControls(target_.drive));
    method->addWidget(makeSheetButtons());
    return method;
}

OptionsPage *CDRipperOptions::makeMethodSettingsPage(PageTable table, const wchar_t *c2Option)
{
    auto *const options = new OptionsPage(std::move(table), target_);
    Form *const form = &options->form();
    form->setGroupColumns(form->control(L"drive") ? 2 : 1);
    // Each button other than detectC2 starts the cache detection. Results go into the form, not
    // straight into the profile, and c2Option names the option that a detected C2 turns on for
    // this page.
    connect(form, &Form::buttonClicked, this, [this, form, c2Option](const XStr &button) {
        if (button == L"detectC2")
            return runDetectC2(*target_.drive, this, [=] { form->change(c2Option, true); });
        runDetectCache(*target_.drive, this, [form](int32_t bytes) {
            // The option is counted in KB, so 2097152 bytes become 2048. The form is given the
            // title of that value, not the number.
            form->change(L"DriveCacheKB", form->table().find(L"DriveCacheKB")->unlistedTitle(bytes / 1024));
        });
    });
    return options;
}

QWidget *CDRipperOptions::makeSheetButtons()
{
    auto *const buttons = new QWidget;
    QHBoxLayout *const row = rowLayout(buttons);
    const auto add = [&](const char *name, const QString &text, std::function<void()> open) {
        QPushButton *const button = pushButton(name, text);
        connect(button, &QPushButton::clicked, this, std::move(open));
        row->addWidget(button);
    };
    add("metadataOptions", "&Metadata Options...", [this] { onMetaOptions(); });
    add("namings", "&Namings...",
        [this] { runSheet(new QXViewNamings(true), this, [](int) { RefreshNamingInAllMainViews(); }); });
    add("restrictedCharacters", "&Restricted Characters...",
        [this] { QXOptionsFileName::runForRipper(this); });
    row->addStretch();
    return buttons;
}

// The page "Online" of the metadata options edits the same values as our page "Internet", so these are saved
// before and loaded afterwards.
void CDRipperOptions::onMetaOptions()
{
    // If the Internet page was never built, there is nothing of it to save. If saving fails, the
    // metadata options do not open.
    if (page(Internet) && !(validate() && commit()))
        return;
    runSheet(new CDRipperOptionsMeta(target_.profile), this, [this](int result) {
        if (auto *const internet = static_cast<QXInternetSettings *>(page(Internet));
            internet && result == Accepted)
            internet->loadData();
    });
}

void CDRipperOptions::selectInsertedDrive()
{
    const DiscsByDrive discs = drives_.discs();
    // Only fills a gap: a drive that was given or found before is not replaced by a later disc. Of
    // several drives, the first in the map is taken.
    if (!target_.drive && !discs.empty())
        selectDrive(discs.begin()->second->drive());
}

void CDRipperOptions::selectDrive(const CDDADrive &drive)
{
    // Set even when no page exists yet, because pages built later take the drive from here.
    target_.drive = drive;
    if (!offset_)
        return;
    offset_->setDrive(drive);
    // These three are OptionsPage objects, which the cast below relies on.
    for (const Page index : {Method, Secure, PlayerEmulation})
        if (page(index))
            static_cast<OptionsPage *>(page(index))->setDrive(*target_.drive);
}

}   // namespace

bool showRipperOptions(QWidget *parent, const CDRipperProfile &profile, const std::optional<CDDADrive> &drive,
                       std::function<void()> done)
{
    // Becomes null by itself if the window is destroyed.
    static QPointer<CDRipperOptions> open;
    if (open) {
        open->raise();
        open->activateWindow();
        return false;
    }
    open = new CDRipperOptions({profile, drive});
    runSheet(open, parent, [done](int) {
        // Cleared before done() is called, so that the callback can open the window again.
        open.clear();
        if (done)
            done();
    });
    return true;
}

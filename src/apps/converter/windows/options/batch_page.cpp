/*
 * Fills the batch converter's settings page from the stored options and writes it back when the
 * window commits. The folder list and the form hold the edited state until then, and panelCommit()
 * builds one options record from both. The default profile is read and stored through the profile
 * class, apart from that record.
 */
#include "apps/converter/windows/options/batch_page.h"

#include "apps/converter/state/batch/options.h"
#include "apps/converter/state/batch/profile.h"
#include "ui/pages/form.h"
#include "ui/panels/folder_list.h"
#include "ui/toolkit/theme.h"

using Profile = ZKTBatchConverterProfile;

static PageTable batchTable()
{
    // These two fixed choices serve as both value and label, and stand above the saved profiles.
    Choices profiles = {{Profile::LastUsed, Profile::LastUsed},
                        {Profile::NoneSelected, Profile::NoneSelected}};
    for (const XStr &name : Profile::listProfileNames())
        profiles.push_back({name, name});
    std::vector<Field> fields = {
        {{}, FieldKind::Group, StoredAs::None, L"Folder Tree"},
        {L"showHidden", FieldKind::Check, StoredAs::None, L"Show hidden files and folders"},
        {L"showPackages", FieldKind::Check, StoredAs::None, L"Show the folders of applications and plug-ins"},
        {{}, FieldKind::Group, StoredAs::None, L"When It Opens"},
        {L"defaultProfile", FieldKind::Popup, StoredAs::None, L"Profile", Profile::LastUsed, profiles},
        {L"startInFolder", FieldKind::Check, StoredAs::None, L"Start in a fixed folder"},
        Field{L"startupFolder", FieldKind::Folder, StoredAs::None, L"Folder"}.enabledWhen(L"startInFolder"),
    };
    return {L"Batch Converter", std::move(fields)};
}

QXConfigPanelBatchConverter::QXConfigPanelBatchConverter()
    : favourites_(new QXFolderListPanel("Favourite folders (shown on top)")), form_(new Form(batchTable()))
{
    const BatchConverterOptions options = BatchConverterOptions::load();
    favourites_->setCanReorder(true);
    // The list's own height hint is ignored: it gets at least the minimum height below and,
    // through its stretch of 1, the height that the form leaves over.
    favourites_->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Ignored);
    favourites_->setMinimumHeight(scaled(160));
    favourites_->setFolders(options.favouriteFolders);
    Values values;
    values.set(L"showHidden", options.showHidden);
    values.set(L"showPackages", options.showPackageFolders);
    // The result of find() is dereferenced, so this key must match the one in batchTable().
    values.set(L"defaultProfile",
               form_->table().find(L"defaultProfile")->valueForStored(Profile::defaultProfile()));
    // No flag is stored for this check box: a folder that is not empty means that it is on.
    // panelCommit() does the reverse and stores an empty folder if the box is off.
    values.set(L"startInFolder", !options.startupFolder.IsEmpty());
    values.set(L"startupFolder", options.startupFolder);
    form_->setValues(values);

    QVBoxLayout *const column = columnLayout(this, 0, Metrics::groupGap);
    column->addWidget(favourites_, 1);
    column->addWidget(form_);
}

bool QXConfigPanelBatchConverter::panelValidate()
{
    return form_->validate();
}

void QXConfigPanelBatchConverter::panelCommit()
{
    const Values &values = form_->values();
    // The record starts from scratch instead of from the loaded options, so a member that is added
    // to it must be listed here too, or each commit resets it.
    const BatchConverterOptions options = {
        .favouriteFolders = favourites_->folders(),
        .showHidden = values[L"showHidden"].isOn(),
        .showPackageFolders = values[L"showPackages"].isOn(),
        .startupFolder = values[L"startInFolder"].isOn() ? values[L"startupFolder"].text() : XStr(),
    };
    (void)options.save();   // the window's transaction reports errors
    (void)Profile::setDefaultProfile(values[L"defaultProfile"].text());
}

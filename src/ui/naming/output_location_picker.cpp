/*
 * Builds a drop-down list in which choosing an item runs a command instead of just selecting it.
 * The setters store their argument and call updateItems, which rebuilds the items, their commands
 * and the current index. Unless the user cancels, a command ends in applyNaming, which stores the
 * location, rebuilds the list and emits changed(). Items and commands_ share their indexes, so
 * both must grow together.
 */
#include "ui/naming/output_location_picker.h"

#include "naming/friendly_names.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/icons.h"

#include <QAbstractItemView>
#include <QKeyEvent>

// Ignores the replacement of characters, which is a setting of the application and not of a location.
static bool isSameLocation(const ZKTFileNaming &a, const ZKTFileNaming &b)
{
    return a.fileNamingType == b.fileNamingType && a.destination == b.destination &&
           a.dynamicFormat == b.dynamicFormat;
}

ZKTOutputLocationPickerV2::ZKTOutputLocationPickerV2(QWidget *parent)
    : PatternComboBox("outputLocation", parent)
{
    setAccessibleName("Output location");
    view()->setAccessibleName(accessibleName());
    updateItems();
    // activated comes from user actions only, so the calls of setCurrentIndex here and in
    // updateItems don't run a command. It also comes when the current item is chosen again.
    connect(this, &QComboBox::activated, this, [this](int item) {
        // Restores the current item, since the user may cancel the command. Copies the command, since it may
        // replace the list that contains it.
        const std::function<void()> command = commands_[static_cast<size_t>(item)];
        setCurrentIndex(currentItem_);
        if (command)
            command();
    });
}

void ZKTOutputLocationPickerV2::setNamingDialogContext(ZKTDynamicNamingDialogV2_Context context)
{
    context_ = std::move(context);
    updateItems();
}

void ZKTOutputLocationPickerV2::setFileNaming(ZKTFileNaming naming)
{
    naming_ = std::move(naming);
    // Must precede updateItems, which compares the fields of naming_ with those of the listed
    // locations.
    naming_.convertToR16Dynamic();
    updateItems();
}

void ZKTOutputLocationPickerV2::setEncoder(const QXEncoderDesc *encoder)
{
    // A null encoder counts as one that needs a folder. Without that need, updateItems adds an
    // item but no command, so the picker must be disabled: the handler of activated would index an
    // empty vector.
    needsFolder_ = !encoder || !encoder->disableConvertToFolder;
    setEnabled(needsFolder_);
    updateItems();
}

bool ZKTOutputLocationPickerV2::saveToRecentList()
{
    // The same folder has its own command in the list, so it is not stored as a recent location.
    if (naming_.isSameFolder())
        return true;
    recent_ = ZKTFileNaming::loadRecentList();   // another window may have changed it
    // Removing equal entries first moves the location to the front without a duplicate: with B
    // current, A, B, C becomes B, A, C. The visible items stay as they are until the next
    // updateItems.
    std::erase_if(recent_, [this](const ZKTFileNaming &recent) { return isSameLocation(recent, naming_); });
    recent_.insert(recent_.begin(), naming_);
    return ZKTFileNaming::saveRecentList(recent_);
}

void ZKTOutputLocationPickerV2::updateItems()
{
    clear();
    commands_.clear();
    currentItem_ = -1;
    if (!needsFolder_)
        return addItem("not required for encoder");

    addCommand("pencil", "Edit Dynamic Naming", [this] { editDynamicNaming(); });
    if (context_.allowSameFolder) {
        // count() is the index that the next item will get, so it must be read before addCommand.
        if (naming_.isSameFolder())
            currentItem_ = count();
        addCommand("folder-symlink", "Existing Source Folder(s)",
                   [this] { applyNaming(ZKTFileNaming::namingSameFolder()); });
    }
    addCommand("folder2", "Single Folder", [this] {
        chooseDestination([this](const XStr &folder) {
            applyNaming(singleNaming(ZKTLocationDescriptor::withURL(folder)));
        });
    });
    if (context_.allowSameFolder)
        addCommand("diagram-2", "Preserve Source Path",
                   [this] { chooseDestination([this](const XStr &folder) { preservePath(folder); }); });
    // The separator is an item too, and the empty command keeps the indexes aligned. With
    // allowSameFolder, the commands are 0 to 3, the separator is 4 and the first location is 5;
    // otherwise that is 3.
    insertSeparator(count());
    commands_.emplace_back();

    // A copy, so that the default and the current location are listed without getting into the
    // recent list.
    std::vector<ZKTFileNaming> namings = recent_;
    const auto isListed = [&](const ZKTFileNaming &naming) {
        return std::ranges::any_of(namings,
                                   [&](const ZKTFileNaming &other) { return isSameLocation(naming, other); });
    };
    if (const ZKTFileNaming defaultNaming = singleNaming(ZKTLocationDescriptor::withDefaultFolder());
        !isListed(defaultNaming))
        namings.push_back(defaultNaming);
    // Skipped if the same-folder command is already current. Otherwise naming_ is now sure to be
    // in namings, and addNaming will find its index. A current location that equals the default
    // was listed just above and isn't added twice.
    if (currentItem_ < 0 && !isListed(naming_))
        namings.insert(namings.begin(), naming_);
    for (const ZKTFileNaming &naming : namings)
        addNaming(naming);
    setCurrentIndex(currentItem_);
    setToolTip(currentData(Qt::ToolTipRole).toString());
}

void ZKTOutputLocationPickerV2::addCommand(const char *iconName, const QString &title,
                                           std::function<void()> command)
{
    addItem(icon(iconName), title);
    commands_.push_back(std::move(command));
}

void ZKTOutputLocationPickerV2::addNaming(const ZKTFileNaming &naming)
{
    if (currentItem_ < 0 && isSameLocation(naming, naming_))
        currentItem_ = count();
    const QString pattern = toQ(naming.dynamicFormat);
    // Takes the description to end with the pattern, so that chopping it leaves the folder:
    // "/Music/[artist]" without the 8 characters of "[artist]" is "/Music/".
    addPattern(pattern, toQ(naming.descriptionRaw()).chopped(pattern.size()));
    // Captures a copy, because naming refers to an element of a local vector in updateItems. It is
    // mutable for acceptOtherDisk, which leaves recent_ untouched.
    commands_.push_back([this, chosen = naming]() mutable {
        if (chosen.destination)
            chosen.destination->acceptOtherDisk();
        applyNaming(chosen);
    });
}

ZKTFileNaming ZKTOutputLocationPickerV2::singleNaming(const ZKTLocationDescriptor &folder) const
{
    ZKTFileNaming naming = ZKTFileNaming::namingSingleFolderLoc(folder);
    if (!context_.singleFolderNaming.IsEmpty())
        naming.dynamicFormat = context_.singleFolderNaming;
    return naming;
}

XStr ZKTOutputLocationPickerV2::currentFolder() const
{
    // Resolves a copy, so that naming_ keeps its own descriptor.
    ZKTLocationDescriptor folder = naming_.destination.value_or(ZKTLocationDescriptor::withDefaultFolder());
    folder.resolve();
    return folder.url();
}

void ZKTOutputLocationPickerV2::chooseDestination(std::function<void(const XStr &)> choose)
{
    const XStr start =
        naming_.isSameFolder() ? ZKTLocationDescriptor::withDefaultFolder().url() : currentFolder();
    chooseOutputFolder(this, {"Output Folder", start}, [choose](const XStr &folder) {
        if (!folder.IsEmpty())
            choose(folder);
    });
}

// Few users expect the whole path, which starts with "home", below the folder.
void ZKTOutputLocationPickerV2::preservePath(const XStr &folder)
{
    // Without an example there are no two results to compare, so the whole path is used without a
    // question.
    if (context_.exampleURL.IsEmpty())
        return applyNaming(ZKTFileNaming::namingPreservePath(folder));
    // The source and extension are copied before the work starts, so it doesn't read context_,
    // which a setter may replace meanwhile. The widget is only used in the function that the work
    // returns.
    runInBackground(this, [=, this, source = context_.exampleURL, extension = context_.encoderExtension] {
        std::vector<ZKTFileNaming> namings = {ZKTFileNaming::namingPreserveSubfolders(folder),
                                              ZKTFileNaming::namingPreservePath(folder)};
        QStringList outputs;
        for (ZKTFileNaming &naming : namings)
            outputs.append(
                toQ(friendlyNameExt(naming.fullPathForSource(source, nullptr, extension).value_or(XStr()))));
        return [=, this] {
            // Equal results leave nothing to ask. This includes the case where neither naming
            // gives a path and both texts come from an empty one.
            if (outputs[0] == outputs[1])
                return applyNaming(namings[1]);
            askChoice(this, "How much of the source path shall be preserved?",
                      "Short path:\n" + outputs[0] + "\n\nWhole path:\n" + outputs[1],
                      {"Short Path", "Whole Path", "Cancel"}, [=, this](int choice) {
                          // The first two buttons have the order of namings; 2 is Cancel.
                          if (choice < 2)
                              applyNaming(namings[static_cast<size_t>(choice)]);
                      });
        };
    });
}

void ZKTOutputLocationPickerV2::editDynamicNaming()
{
    auto *dialog = new ZKTDynamicNamingDialogV2(context_, true);
    const XStr folder = currentFolder();
    dialog->setCurPattern(naming_.dynamicFormat);
    dialog->setBaseLocation(folder);
    runSheet(dialog, this, [this, dialog, folder](int result) {
        if (result != QDialog::Accepted)
            return;
        ZKTFileNaming naming = naming_;
        naming.dynamicFormat = dialog->curPattern();
        // An unchanged folder keeps its bookmark, which identifies its volume.
        const XStr chosen = dialog->baseLocation().IsEmpty() ? folder : dialog->baseLocation();
        if (!naming.destination || chosen != folder || dialog->isBasePicked())
            naming.destination = ZKTLocationDescriptor::withURL(chosen);
        applyNaming(naming);
    });
}

void ZKTOutputLocationPickerV2::applyNaming(const ZKTFileNaming &naming)
{
    naming_.setLocation(naming);
    // Rebuilt before the signal, so that receivers find the new location and the matching item.
    updateItems();
    Q_EMIT changed();
}

// Opens the list: selecting items in the closed list with the arrow keys would run each command.
void ZKTOutputLocationPickerV2::keyPressEvent(QKeyEvent *event)
{
    // Other keys go to the parent. Typed letters would also select an item in the closed list, and
    // so run its command.
    const int key = event->key();
    if (key == Qt::Key_Up || key == Qt::Key_Down || key == Qt::Key_Space || key == Qt::Key_F4)
        showPopup();
    else
        event->ignore();
}

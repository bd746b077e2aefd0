/*
 * Shows a chain of effects as a list and turns the user's edits into new chains. An edit builds a
 * changed chain and passes it to changeChain, which ignores equal ones, stores the chain through
 * setDspEffects and emits changed(). The owner calls setDspEffects directly and so gets no signal.
 * showChain rebuilds the rows from chain_, so row n stands for effect n. Dialogs answer through
 * callbacks, and by then chain_ may be a different one.
 */
#include "ui/pages/effect_list_pane.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "engine/queries/effect_descriptor.h"
#include "engine/queries/encoder_descriptor.h"
#include "ui/models/main_thread.h"
#include "ui/models/reorder.h"
#include "ui/models/text.h"
#include "ui/pages/command_question.h"
#include "ui/pages/logos.h"
#include "ui/pages/page_sheet.h"
#include "ui/pages/parts/effect_menu.h"
#include "ui/pages/parts/entry_list.h"
#include "ui/pages/tables/chain_file.h"
#include "ui/pages/tables/contained_commands.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/table_view.h"

#include <QMenu>

#include <algorithm>
#include <numeric>

namespace
{

FileDialogOptions chainDialogOptions(const QString &title)
{
    return {title, {}, {"DSP effects (*.dspeffect)"}, "dspeffect"};
}

FileDialogOptions presetDialogOptions(const QString &title)
{
    return {title, {}, {"VST presets (*.vsteffect)"}, "vsteffect"};
}

// Call this right after the failure, because the reason is that of the last error, which further
// calls could replace.
void showFileError(QWidget *parent, const QString &message, const XStr &path)
{
    const XStr reason = GetLastErrorText();
    tell(parent, message, toQ(path + L": " + reason));
}

bool isPlugIn(const ChainEffect &effect)
{
    return effect.Path.StartsWith(L"{");
}

// Describes a plug-in by its path, until the search for installed plug-ins has finished.
EntryList::Entry describeByPath(const ChainEffect &effect)
{
    const std::wstring_view path = effect.Path;
    // Without a separator, find_last_of returns npos, and adding 1 wraps to 0, so the whole path
    // is shown. "{x}/a.b" is shown as "a.b".
    return {effectLogo({}), toQ(XStr(path.substr(path.find_last_of(L":/") + 1))), {}};
}

EntryList::Entry describe(const ChainEffect &effect)
{
    // This has to be tested before the lookup, or else installed plug-ins would be marked as not
    // installed while the search is running.
    if (isPlugIn(effect) && !QXDSPDesc::arePlugInsListed())
        return describeByPath(effect);
    const QXDSPDesc *const description = QXDSPDesc::findDSP(effect.Path);
    if (!description)
        return {effectLogo({}), toQ(effect.Path), "(not installed)", true};
    return {effectLogo(description->name), toQ(description->name), toQ(DSPSummary(effect))};
}

}   // namespace

ZKTDSPListPane::ZKTDSPListPane(PageContext context, QWidget *parent)
    : QWidget(parent), context_(std::move(context)),
      list_(new EntryList("effects", "DSP Effects", "Effect", "No effects: the audio stays as it is")),
      unused_(noteLabel())
{
    QVBoxLayout *const column = columnLayout(this);
    column->addWidget(list_);
    column->addWidget(unused_);
    unused_->setObjectName("unusedEffects");
    unused_->hide();
    list_->addMoreButton([this](QMenu *menu) { addChainActions(menu); });
    list_->enableDragging([this](const QList<int> &rows) { return writeDragFiles(rows); }, isChainFileName);
    // The menu is made anew for each request, so it fits the current chain and owner.
    connect(list_, &EntryList::addRequested, this, [this] {
        popUpMenu(makeEffectMenu(this, chain_, context_.ownedByRipper,
                                 [this](const QXDSPDesc &effect) { addEffect(effect); }),
                  list_->plusButton());
    });
    connect(list_, &EntryList::configureRequested, this, [this](int row) { configure(row, false); });
    connect(list_, &EntryList::removeRequested, this, [this](const QList<int> &rows) {
        confirmRemoval(rows, QString("Remove %1 DSPs?").arg(rows.size()));
    });
    connect(list_, &EntryList::contextMenuOpening, this, &ZKTDSPListPane::addPresetActions);
    connect(list_, &EntryList::filesDropped, this, &ZKTDSPListPane::insertFiles);
    connect(list_->table(), &ZKTTableView::reorderRequested, this,
            [this](const QList<int> &rows, int destination) {
                DSPChain chain = chain_;
                moveItems(chain, rows, destination);
                changeChain(std::move(chain));
            });
}

// Defined here because the header only declares XTempFolder, and destroying the unique_ptr needs
// the complete type.
ZKTDSPListPane::~ZKTDSPListPane() = default;

ZKTDSPListPane *ZKTDSPListPane::newLite(PageContext context, QWidget *parent)
{
    auto *const pane = new ZKTDSPListPane(std::move(context), parent);
    pane->list_->fitHeightToRows(2);
    return pane;
}

void ZKTDSPListPane::setDspEffects(DSPChain chain)
{
    if (chain == chain_)
        return;
    chain_ = std::move(chain);
    showChain();
    // The search is needed only if the chain contains plug-ins and they haven't been listed yet.
    // The rows are already shown by their paths at this point.
    if (QXDSPDesc::arePlugInsListed() || std::ranges::none_of(chain_, isPlugIn))
        return;
    // The returned function shows the rows again, now with the names that were found. It reads
    // chain_ when it runs, so it also suits a chain that was set during the search.
    runInBackground(this, [this]() -> std::function<void()> {
        QXDSPDesc::listPlugIns();
        return [this] { showChain(); };
    });
}

void ZKTDSPListPane::showChain()
{
    const QXEncoderDesc *const encoder = QXEncoderDesc::findEncoder(context_.encoder);
    // Only for these encoders does the note name the effects that need track files. Encoders that
    // ignore effects altogether are left out, as onHostEncoder disables the list with a message
    // for them.
    const bool isTask = encoder && encoder->disableConvertToFolder && !encoder->ignoresEffects;
    std::vector<EntryList::Entry> entries;
    QStringList unused;
    for (const ChainEffect &effect : chain_) {
        entries.push_back(describe(effect));
        if (isTask && QXDSPDesc::needsTrackFiles(effect.Path))
            unused << toQ(effect.Path);
    }
    list_->setEntries(entries);
    unused_->setText((context_.encoder == L"[CUE Single File Image]"
                          ? "Without effect on a CUE image: "
                          : "Without effect, since no new songs are made: ") +
                     unused.join(", "));
    unused_->setVisible(!unused.isEmpty());
}

// An edit without a result, such as a cancelled settings page, emits nothing. The chain is stored
// before the signal, so receivers already get the new one from dspEffects().
void ZKTDSPListPane::changeChain(DSPChain chain)
{
    if (chain == chain_)
        return;
    setDspEffects(std::move(chain));
    Q_EMIT changed();
}

void ZKTDSPListPane::onHostEncoder(const QXEncoderDesc *encoder)
{
    context_.encoder = encoder ? encoder->name : XStr();
    if (encoder && encoder->isMultiEncoder())
        list_->setDisabledMessage("set DSP effects on each multi-encoder settings page");
    else if (encoder && encoder->ignoresEffects)
        list_->setDisabledMessage(toQ(encoder->name) + " runs no effects");
    else
        list_->setDisabledMessage({});
    // The note about unused effects depends on the encoder, so it has to be updated even though
    // the chain is the same.
    showChain();
}

void ZKTDSPListPane::addEffect(const QXDSPDesc &effect)
{
    DSPChain chain = chain_;
    chain.push_back({effect.path, {}});
    // The old size is the index of the appended effect: with three effects, the new one is in row
    // 3. The effect is in the chain before its settings open, and edit takes it out again if the
    // user cancels.
    const int row = static_cast<int>(chain_.size());
    changeChain(std::move(chain));
    list_->table()->scrollToBottom();
    configure(row, true);
}

void ZKTDSPListPane::configure(int row, bool isNew)
{
    if (row < std::ssize(chain_))
        edit(row, chain_[static_cast<size_t>(row)].Options, isNew);
}

// Starts the page with `options`. The chain changes only when the user confirms.
void ZKTDSPListPane::edit(int row, const XStr &options, bool isNew)
try {
    const auto index = static_cast<size_t>(row);
    // Keeps the effect as it is in the chain, not with `options`, which may come from a preset
    // file. The callback compares it with the chain to find out whether the row still holds the
    // same effect. An invalid row makes at() throw, which ends in the message below.
    const ChainEffect before = chain_.at(index);
    editEffectSettings({before.Path, options}, context_, this, [=, this](std::optional<XStr> edited) {
        if (index >= chain_.size() || chain_[index] != before)
            return;   // the owner has replaced the chain meanwhile
        DSPChain chain = chain_;
        // Confirmed options are stored, and a new effect is removed if its page was cancelled. For
        // an existing effect, cancelling leaves the copy equal to chain_, so changeChain does
        // nothing.
        if (edited)
            chain[index].Options = *edited;
        else if (isNew)
            chain.erase(chain.begin() + row);
        changeChain(std::move(chain));
    });
} catch (const std::exception &error) {
    tell(this, "Internal error while configuring DSP", error.what());
}

void ZKTDSPListPane::confirmRemoval(const QList<int> &rows, const QString &question)
{
    // Only the removal of several effects needs a confirmation. With no rows, the chain stays
    // equal and nothing is emitted.
    if (rows.size() < 2)
        return removeRows(rows);
    askChoice(this, question, {}, {"Yes", "No"}, [this, rows](int choice) {
        if (choice == 0)
            removeRows(rows);
    });
}

void ZKTDSPListPane::removeRows(const QList<int> &rows)
{
    // Collecting the effects that stay avoids adjusting row numbers after each removal, so the
    // order of `rows` doesn't matter.
    DSPChain kept;
    for (int row = 0; row < std::ssize(chain_); ++row)
        if (!rows.contains(row))
            kept.push_back(chain_[static_cast<size_t>(row)]);
    changeChain(std::move(kept));
}

void ZKTDSPListPane::addChainActions(QMenu *menu)
{
    menu->addAction("&Load...", this, [this] {
        chooseFile(this, chainDialogOptions("Vellumsong: Load DSP Effect Selections"),
                   [this](const XStr &path) {
                       if (!path.IsEmpty())
                           loadChain(path);
                   });
    });
    QAction *const save = menu->addAction("&Save...", this, [this] {
        chooseSaveFile(this, chainDialogOptions("Vellumsong: Save DSP Effect Selections"),
                       [this](const XStr &path) {
                           if (!path.IsEmpty())
                               saveChain(path);
                       });
    });
    menu->addSeparator();
    QAction *const clear = menu->addAction("&Clear All", this, [this] {
        // Lists all the rows, such as 0, 1, 2 for three effects. A single effect is cleared
        // without a question, as in confirmRemoval.
        QList<int> rows(std::ssize(chain_));
        std::iota(rows.begin(), rows.end(), 0);
        confirmRemoval(rows, "Clear All DSPs?");
    });
    save->setEnabled(!chain_.empty());
    clear->setEnabled(!chain_.empty());
}

void ZKTDSPListPane::saveChain(const XStr &path)
{
    if (!writeChainFile(path, chain_))
        showFileError(this, "The effects could not be saved.", path);
}

void ZKTDSPListPane::loadChain(const XStr &path)
{
    const std::optional<DSPChain> chain = readChainFile(path);
    // No value means that the file couldn't be read. A file that was read but has no effects gives
    // an empty chain, for which confirmImport has its own message. Unlike insertFiles, this
    // replaces the current chain.
    if (!chain)
        showFileError(this, "The effects could not be loaded.", path);
    else
        confirmImport(*chain, [this, chain] { changeChain(*chain); });
}

void ZKTDSPListPane::insertFiles(const XStrList &paths, int row)
{
    DSPChain effects;
    // All files are read before anything is inserted, so one unreadable file leaves the list as it
    // was, and the user is asked only once for all of them.
    for (const XStr &path : paths) {
        const std::optional<DSPChain> chain = readChainFile(path);
        if (!chain)
            return showFileError(this, "The effects could not be loaded.", path);
        effects.insert(effects.end(), chain->begin(), chain->end());
    }
    confirmImport(effects, [=, this] {
        // The chain is read when the user accepts, not when the files are dropped. It may have
        // become shorter since, so the row is limited to its size: row 5 in a chain of two effects
        // inserts at the end.
        DSPChain chain = chain_;
        chain.insert(chain.begin() + std::min<ptrdiff_t>(row, std::ssize(chain)), effects.begin(),
                     effects.end());
        changeChain(std::move(chain));
    });
}

void ZKTDSPListPane::confirmImport(const DSPChain &effects, std::function<void()> accepted)
{
    // Here `accepted` isn't called, so loading an empty file can't clear the list.
    if (effects.empty())
        return tell(this, "No effects were found in this file.", "The list stays as it was.");
    askAboutCommands(this, "These effects run programs with every conversion. Do you trust them?",
                     commandsIn(effects), "Add Effects", std::move(accepted));
}

XStrList ZKTDSPListPane::writeDragFiles(const QList<int> &rows)
{
    // The folder is made for the first drag and kept with the pane, since the files have to exist
    // after this function returns their paths.
    if (!dragFolder_)
        dragFolder_ = std::make_unique<XTempFolder>("effects");
    XStrList paths;
    for (const int row : rows) {
        const ChainEffect &effect = chain_.at(static_cast<size_t>(row));
        const QXDSPDesc *const description = QXDSPDesc::findDSP(effect.Path);
        if (!description || dragFolder_->IsEmpty())
            continue;
        // The row number keeps the names apart if the chain has an effect twice: "1
        // Gain.dspeffect" and "2 Gain.dspeffect". A slash in the name would be taken for a folder,
        // so it is replaced.
        XStr name = XStr::Printf(L"%d %s.dspeffect", row + 1, description->name);
        name.Replace(L"/", L"-");
        if (writeChainFile(*dragFolder_ + name, {effect}))
            paths.Add(*dragFolder_ + name);
    }
    return paths;
}

// The options of a VST plug-in are its preset file, encoded in base64.
void ZKTDSPListPane::addPresetActions(QMenu *menu, int row)
{
    // A copy, because the action for saving runs later, when the chain may have changed.
    const ChainEffect effect = chain_.at(static_cast<size_t>(row));
    const QXDSPDesc *const description = QXDSPDesc::findDSP(effect.Path);
    if (!description || !description->name.EndsWith(L" [VST v3]"))
        return;
    const auto load = [this, row](const XStr &path) {
        // The preset isn't stored directly: the settings page starts with it, and the chain
        // changes only if the user confirms. Since the effect isn't new, cancelling keeps it and
        // its old options.
        if (XMem bytes; XFile::LoadExistingFile(path, bytes))
            edit(row, XStr::FromUTF8(Base64Encode(bytes.data(), bytes.size())), false);
        else if (!path.IsEmpty())
            showFileError(this, "The preset could not be loaded.", path);
    };
    const auto save = [this, effect](const XStr &path) {
        std::string bytes;
        const auto write = [&](XFile &file) { return file.Write(bytes.data(), bytes.size()); };
        // The options are decoded first, so if they aren't valid base64, ReplaceFile isn't called
        // and an existing file stays untouched. `write` refers to `bytes`, which is filled by
        // then.
        if (!path.IsEmpty() && !(Base64Decode(effect.Options.ToAnsi(), bytes) && ReplaceFile(path, write)))
            showFileError(this, "The preset could not be saved.", path);
    };
    menu->addSeparator();
    menu->addAction("&Load Preset...", this,
                    [this, load] { chooseFile(this, presetDialogOptions("Load Preset"), load); });
    menu->addAction("Save &Preset...", this,
                    [this, save] { chooseSaveFile(this, presetDialogOptions("Save Preset"), save); });
}

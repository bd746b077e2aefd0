/*
 * Lets the user set up several outputs for one conversion, each with its own encoder, effects and
 * location. The page keeps the entries both parsed and as option text, shows a table row for each,
 * and opens a sheet on a copy of an entry to add or configure it. An accepted sheet hands its
 * entry back through a callback. The page then stores it, writes the option text anew, rebuilds
 * the rows and emits changed(), in that order. Inside the sheet, a change of encoder, options or
 * effects also updates what the location picker knows.
 */
#include "conversion/output_settings.h"
#include "ui/models/text.h"
#include "ui/naming/output_location_picker.h"
#include "ui/pages/effect_list_pane.h"
#include "ui/pages/encoder_page_host.h"
#include "ui/pages/encoder_picker.h"
#include "ui/pages/logos.h"
#include "ui/pages/parts/entry_list.h"
#include "ui/pages/special/special_pages.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QMenu>
#include <QScrollArea>

namespace
{

// One output of the Multi Encoder: its encoder, effects and location.
class ZKTMultiEncConfigureEncoder : public Sheet
{
public:
    ZKTMultiEncConfigureEncoder(ZKTMultiEncEntry entry, const PageContext &context)
        : Sheet("Multi Encoder Output"), entry_(std::move(entry)), context_(context),
          page_(new EncoderPageHost(context)), effects_(ZKTDSPListPane::newLite(context))
    {
        // Reads entry_ rather than the parameter, which has been moved from and no longer holds
        // the entry.
        encoder_->setEncoders(QXEncoderDesc::listEncoders_dropSpecial(entry_.encoderDesc()));
        encoder_->setProminent();
        encoder_->setEncoder(entry_.encoder);
        effects_->setDspEffects(entry_.dspEffects);
        location_->setFileNaming(entry_.fileNaming);
        addControls();
        showEncoder();
        // Connected after the controls are filled, so that filling them doesn't run these
        // handlers. Options belong to one encoder, so they are emptied on a switch: choosing
        // another encoder and then the first one again starts without the earlier settings.
        connect(encoder_, &QXEncoderPicker::encoderChosen, this, [this](const QXEncoderDesc *encoder) {
            (void)location_->saveToRecentList();   // only a suggestion is lost
            entry_.encoder = encoder->name;
            entry_.encoderArgsV2 = {};
            showEncoder();
        });
        connect(page_, &EncoderPageHost::optionsChanged, this, [this] { updateLocationPicker(); });
        connect(effects_, &ZKTDSPListPane::changed, this, [this] { updateLocationPicker(); });
    }

    // Merges the copy from the start with the current state of the widgets. The encoder comes from
    // entry_, which follows the picker, while options, effects and naming are read from their
    // widgets, because edits there aren't written to entry_.
    ZKTMultiEncEntry entry() const
    {
        ZKTMultiEncEntry entry = entry_;
        entry.encoderArgsV2.strArgs = page_->options();
        entry.dspEffects = effects_->dspEffects();
        entry.fileNaming = location_->fileNaming();
        return entry;
    }

    void accept() override
    {
        // Returning without calling the base class keeps the sheet open, so the user can correct
        // the options.
        if (!page_->validate())
            return;
        (void)location_->saveToRecentList();   // only a suggestion is lost
        Sheet::accept();
    }

private:
    void addControls()
    {
        Label *const title = titleLabel("&Encoder");
        title->setBuddy(encoder_);
        QHBoxLayout *const head = rowLayout(nullptr, 0, Metrics::groupGap);
        head->addWidget(title);
        head->addWidget(encoder_);
        head->addStretch();
        Label *const locationHeading = headingLabel("&Output Location");
        locationHeading->setBuddy(location_);
        QVBoxLayout *const place = columnLayout();
        place->addWidget(locationHeading);
        place->addWidget(location_);
        body()->addLayout(head);
        body()->addWidget(scrollArea(page_, ScrollAreaHeight::FullContent));
        body()->addWidget(effects_);
        body()->addLayout(place);
        body()->addStretch();
        addCancelButton();
        addAcceptButton();
        setPreferredSize(680);
    }

    // Brings the three parts in line with the encoder in entry_. The options page goes first,
    // because updateLocationPicker() reads the options back from it.
    void showEncoder()
    {
        page_->setEncoder(entry_.encoder, entry_.encoderArgsV2.strArgs);
        effects_->onHostEncoder(entry_.encoderDesc());
        location_->setEncoder(entry_.encoderDesc());
        updateLocationPicker();
    }

    void updateLocationPicker()
    {
        // In the ripper, a single folder without those of the albums would mix the songs of all discs.
        const XStr naming = context_.defaultFileNaming ? context_.defaultFileNaming->dynamicFormat : XStr();
        // Options and effects are taken from the widgets, as entry_ doesn't follow them while the
        // sheet is open. Has to run again after each change of these, or the naming dialog would
        // work with outdated settings.
        location_->setNamingDialogContext({.allowSameFolder = context_.allowSameFolder,
                                           .encoder = entry_.encoder,
                                           .encoderSettings = page_->options(),
                                           .encoderExtension = entry_.outputExtension(),
                                           .dspEffectsString = effects_->dspEffectsString(),
                                           .exampleURL = context_.exampleSource,
                                           .singleFolderNaming = naming});
    }

    // Only the encoder follows the user's choices. The options in it are those the sheet was
    // opened with, or empty after a switch. Use entry() for the current state.
    ZKTMultiEncEntry entry_;
    PageContext context_;
    QXEncoderPicker *encoder_ = new QXEncoderPicker;
    EncoderPageHost *page_;
    ZKTDSPListPane *effects_;
    ZKTOutputLocationPickerV2 *location_ = new ZKTOutputLocationPickerV2;
};

class ZKTEncoderPageMultiEnc : public SettingsPage
{
public:
    explicit ZKTEncoderPageMultiEnc(PageContext context) : context_(std::move(context))
    {
        columnLayout(this)->addWidget(list_);
        list_->setLogo(codecLogo(QXEncoderDesc::strMultiEncoder));
        list_->fitHeightToRows(3);
        // The handler for removal erases one row only and depends on this mode.
        list_->table()->setSelectionMode(QAbstractItemView::SingleSelection);
        connect(list_, &EntryList::addRequested, this, [this] { add(); });
        // The row is remembered while the sheet is open and looked up again on acceptance, so no
        // reference into the vector is held meanwhile. The row must still denote the same entry
        // then.
        connect(list_, &EntryList::configureRequested, this, [this](int row) {
            edit(entryAt(row), [this, row](const ZKTMultiEncEntry &entry) {
                entryAt(row) = entry;
                applyChange();
            });
        });
        connect(list_, &EntryList::removeRequested, this, [this](const QList<int> &rows) {
            // With single selection, the first row is the whole selection. The list must not be
            // empty here.
            config_.entries.erase(config_.entries.begin() + rows.first());
            applyChange();
        });
        connect(list_, &EntryList::contextMenuOpening, this, [this](QMenu *menu, int row) {
            menu->addAction("&Duplicate", this, [this, row] { append(entryAt(row)); });
        });
        connect(list_->table(), &ZKTTableView::duplicateRequested, this, [this] {
            // The selected rows are fetched once, before the loop, although append() rebuilds the
            // table and moves the selection.
            for (const int row : list_->table()->selectedRows())
                append(entryAt(row));
        });
    }

    void setOptions(const XStr &options) override
    {
        // The text is kept as given, so options() returns it unaltered until the user changes an
        // entry. No changed() is emitted here.
        options_ = options;
        config_ = ZKTMultiEncConfig::fromString(options);
        refresh();
    }
    XStr options() const override { return options_; }
    bool hasOwnCards() const override { return true; }
    bool validate() override
    {
        if (config_.entries.empty())
            tell(this, "Multi Encoder not configured.");
        return !config_.entries.empty();
    }

private:
    // An invalid row throws std::out_of_range. The reference is only good until entries are added
    // or removed.
    ZKTMultiEncEntry &entryAt(int row) { return config_.entries.at(static_cast<size_t>(row)); }

    // Starts from the first encoder in the list. The location is the default naming of the context
    // if there is one. Otherwise, where the source folder isn't allowed, it is a single folder,
    // and in the remaining case the entry keeps its initial naming. The entry joins the list only
    // when the sheet is accepted.
    void add()
    {
        const QXEncoderDesc::List encoders = QXEncoderDesc::listEncoders_dropSpecial();
        if (encoders.empty())
            return;
        ZKTMultiEncEntry entry;
        entry.encoder = encoders.front()->name;
        if (context_.defaultFileNaming)
            entry.fileNaming = *context_.defaultFileNaming;
        else if (!context_.allowSameFolder)
            entry.fileNaming =
                ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withDefaultFolder());
        edit(entry, [this](const ZKTMultiEncEntry &added) { append(added); });
    }

    void edit(const ZKTMultiEncEntry &entry, std::function<void(const ZKTMultiEncEntry &)> confirmed)
    {
        auto *const sheet = new ZKTMultiEncConfigureEncoder(entry, context_);
        runSheet(sheet, this, [sheet, confirmed = std::move(confirmed)](int result) {
            // Result 1 means accepted. With another result the edited copy is dropped. The sheet
            // must still exist here, since its widgets are read.
            if (result == 1)
                confirmed(sheet->entry());
        });
    }

    // Taken by value, because callers pass elements of the same vector, and push_back() may move
    // its storage.
    void append(ZKTMultiEncEntry entry)
    {
        config_.entries.push_back(std::move(entry));
        applyChange();
        // Comes after applyChange(), which sets the rows anew. The new entry is the last one: with
        // three entries, row 2 is selected.
        list_->table()->selectRows({static_cast<int>(config_.entries.size()) - 1});
        list_->table()->scrollToBottom();
    }

    void applyChange()
    {
        // Updated before the signal, so that a listener calling options() gets the new text.
        options_ = config_.toString();
        refresh();
        Q_EMIT changed();
    }

    void refresh()
    {
        std::vector<EntryList::Entry> rows;
        // Rows have the order of the entries, which lets entryAt() use a table row as an index.
        for (const ZKTMultiEncEntry &entry : config_.entries) {
            const ZKTFileNaming &naming = entry.fileNaming;
            rows.push_back({codecLogo(entry.encoder), toQ(entry.encoder),
                            naming.isSameFolder() ? "beside the source" : toQ(naming.descriptionRaw())});
        }
        list_->setEntries(rows);
    }

    PageContext context_;
    ZKTMultiEncConfig config_;
    XStr options_;
    EntryList *list_ =
        new EntryList("outputs", "Encoders", "Encoder", "Add an encoder for each kind of output");
};

}   // namespace

std::unique_ptr<SettingsPage> makeMultiEncoderPage(PageContext context)
{
    return std::make_unique<ZKTEncoderPageMultiEnc>(std::move(context));
}

/*
 * Connects one location picker to the form values "path", "pathbookmark" and "filename". A change
 * in the picker is split into these values, and refresh() puts them together again to set the
 * picker. The picker's location is added to the recent list when the page is destroyed.
 */
#include "ui/naming/output_location_picker.h"
#include "ui/pages/special/special_pages.h"
#include "ui/pages/table_page.h"

namespace
{

class ZKTEncoderPageCueSheetImage : public TablePage
{
public:
    ZKTEncoderPageCueSheetImage(PageTable table, PageContext context)
        : TablePage(std::move(table), std::move(context))
    {
        form()->setCustomWidget(L"location", picker_);
        connect(picker_, &ZKTOutputLocationPickerV2::changed, this, [this] {
            const ZKTFileNaming naming = picker_->fileNaming();
            // Without a destination, the stored path and bookmark stay, and only the file name is
            // updated.
            if (naming.destination) {
                form()->change(L"path", naming.destination->url());
                // A recent location knows its disk even while that is missing. The path alone doesn't.
                const XMem bookmark =
                    naming.destination->canStoreAsURL() ? XMem() : naming.destination->bookmark();
                // The bookmark is binary, so it is stored as Base64 text. A location that needs
                // none writes an empty text, which also removes the bookmark of the previous
                // location.
                form()->change(L"pathbookmark",
                               XStr::FromUTF8(Base64Encode(bookmark.data(), bookmark.size())));
            }
            form()->change(L"filename", naming.dynamicFormat);
        });
    }
    // If the list can't be stored, only a suggestion is lost.
    ~ZKTEncoderPageCueSheetImage() override { (void)picker_->saveToRecentList(); }

private:
    void refresh() override
    {
        const Values &values = form()->values();
        // Set again on every refresh, since the encoder and its settings are form values that may
        // have changed. The naming for a single folder is the field's initial value, not the
        // current one.
        picker_->setNamingDialogContext(
            {.allowSameFolder = false,
             .encoder = values[L"encoder"].text(),
             .encoderSettings = values[L"enc_settings"].text(),
             .singleFolderNaming = form()->table().find(L"filename")->initial.text()});
        ZKTFileNaming naming;
        naming.fileNamingType = ZKTFileNaming::Dynamic;
        std::string bookmark;
        // Without a valid one, the path is used.
        (void)Base64Decode(values[L"pathbookmark"].text().ToAnsi(), bookmark);
        naming.destination = ZKTLocationDescriptor::withBookmark(XMem(bookmark.begin(), bookmark.end()), {},
                                                                 values[L"path"].text());
        naming.dynamicFormat = values[L"filename"].text();
        picker_->setFileNaming(std::move(naming));
    }

    ZKTOutputLocationPickerV2 *picker_ = new ZKTOutputLocationPickerV2;
};

}   // namespace

// Changes the initial path before the page takes over the table, so that the folder acts as the
// default. The table must have a field with the id "path".
std::unique_ptr<SettingsPage> makeCueImagePage(PageTable table, PageContext context)
{
    // The ripper's images belong into the folder of its other files.
    if (context.defaultFileNaming && context.defaultFileNaming->destination)
        std::ranges::find(table.fields, L"path", &Field::id)->initial =
            context.defaultFileNaming->destination->url();
    return std::make_unique<ZKTEncoderPageCueSheetImage>(std::move(table), std::move(context));
}

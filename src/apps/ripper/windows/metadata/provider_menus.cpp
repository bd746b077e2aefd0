/*
 * Fills two submenus from one reading of the provider lists: one gets metadata from a single
 * provider, the other selects which providers are active. A retrieval may pass through two
 * questions, first for a bar code and then for confirmation, and each step hands the next one over
 * as a callback. The session can change while a question is open, so its state is checked again
 * just before the lookup starts.
 */
#include "apps/ripper/windows/metadata/provider_menus.h"

#include "apps/ripper/windows/message.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/sheets.h"

#include <QGuiApplication>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

static QIcon providerIcon(const XStr &provider)
{
    if (provider == MetaProvider::Cache)
        return icon("hdd");
    if (provider == MetaProvider::BarCode)
        return icon("upc-scan");
    return icon(provider.StartsWith(L"CD-") ? "disc" : "globe2");
}

static void askForBarCode(RipperSession &session, QWidget *parent, std::function<void(const XStr &)> done)
{
    auto *const sheet = new Sheet("Bar Code");
    sheet->body()->addWidget(noteLabel("Type the number below the bar code on the case, or scan it."));
    const XStr &typed = session.lookup.typedBarCode();   // one that was not found can be corrected
    // Without a typed number, the UPC tag of the first track is offered, so the disc needs at
    // least one track here.
    auto *const number =
        new QLineEdit(toQ(typed.IsEmpty() ? session.disc.tracks().front().tags.GetValue(L"UPC") : typed));
    number->setObjectName("barCode");
    number->selectAll();
    QFormLayout *const form = formLayout();
    addRow(form, "&Bar code", number);
    sheet->body()->addLayout(form);
    sheet->addCancelButton();
    QPushButton *const search = sheet->addAcceptButton("Search");
    const auto enableSearch = [=] { search->setEnabled(!number->text().trimmed().isEmpty()); };
    QObject::connect(number, &QLineEdit::textChanged, search, enableSearch);
    // The number was filled in before the connection was made, so the state of the button is
    // worked out once by hand. Otherwise, Search would be enabled for an empty box.
    enableSearch();
    sheet->setPreferredSize(440);
    number->setFocus();
    runSheet(sheet, parent, [=](int result) {
        if (result == QDialog::Accepted)
            done(toX(number->text()));
    });
    // The number belongs to the disc that was shown when the question opened. Another track list
    // rejects the sheet, and then done is not called.
    QObject::connect(&session.disc, &ShownDisc::trackListChanged, sheet, &QDialog::reject);
}

void addProviderMenus(QMenu &menu, RipperSession &session, QWidget *parent)
{
    const clMetaData::ProviderLists lists = clMetaData::GetProviderLists();
    QMenu *const retrieve = menu.addMenu("Re&trieve Metadata From");
    retrieve->setEnabled(session.canLookUp());
    QMenu *const active = menu.addMenu("Active &Providers");
    addStoredItem(*active, "Glossorb (Intelligent Lookup)", lists.IntelligentLookup,
                  clMetaData::SetIntelligentLookup);
    active->addSeparator();
    for (const XStr &provider : lists.Providers) {
        // The provider is captured by value, because the lists are local and gone by the time the
        // action is triggered.
        retrieve->addAction(providerIcon(provider), toQ(provider), &session, [&session, provider, parent] {
            // Shift is read at once, since the user may release it while answering a question.
            const bool preferExisting = QGuiApplication::keyboardModifiers() & Qt::ShiftModifier;
            const auto retrieveWith = [&session, provider, preferExisting, parent](const XStr &barCode) {
                const auto retrieve = [&session, provider, preferExisting, barCode] {
                    if (session.canRip())
                        session.lookup.retrieveFrom(provider, preferExisting, barCode);
                };
                // Confirmation is asked only without Shift, and only for a provider other than
                // ISRC that CanAsk accepts. Shift with such a provider goes straight to
                // retrieve().
                const bool hasTitles = provider != MetaProvider::ISRC && clMetaData::CanAsk(provider);
                if (preferExisting || !hasTitles)
                    return retrieve();
                confirmLookup(session.disc, parent, retrieve);
            };
            // Only the bar code provider needs a number; the others get an empty one. Both checks
            // come first, so that nobody types a number for a lookup that cannot start.
            if (provider != MetaProvider::BarCode)
                retrieveWith({});
            else if (session.canRip() && session.lookup.requireInternet())
                askForBarCode(session, parent, retrieveWith);
        });
        addStoredItem(*active, toQ(provider), lists.Active.Find(provider),
                      [provider](bool on) { return clMetaData::SetProviderActive(provider, on); });
    }
    retrieve->addSeparator();
    retrieve->addAction("Hold Shift Gives Existing Preference")->setEnabled(false);
    active->addSeparator();
    addSettingItem(*active, "Manual Metadata Search if no metadata", MetadataLookup::noManualSearchSetting,
                   true);
    addSettingItem(*active, "After Retrieving Metadata Display Review Metadata",
                   MetadataLookup::alwaysReviewSetting, false);
}

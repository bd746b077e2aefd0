#include "apps/ripper/windows/metadata/provider_menus.h"

#include "ui/models/text.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/menu_items.h"

#include <QGuiApplication>
#include <QMenu>

static QIcon providerIcon(const XStr &provider)
{
    if (provider == MetaProvider::Cache)
        return icon("hdd");
    if (provider == MetaProvider::BarCode)
        return icon("upc-scan");
    return icon(provider.StartsWith(L"CD-") ? "disc" : "globe2");
}

void addProviderMenus(QMenu &menu, RipperSession &session)
{
    const clMetaData::ProviderLists lists = clMetaData::GetProviderLists();
    QMenu *const retrieve = menu.addMenu("Re&trieve Metadata From");
    retrieve->setEnabled(session.canLookUp());
    QMenu *const active = menu.addMenu("Active &Providers");
    addStoredItem(*active, "Glossorb (Intelligent Lookup)", lists.IntelligentLookup,
                  clMetaData::SetIntelligentLookup);
    active->addSeparator();
    for (const XStr &provider : lists.Providers) {
        retrieve->addAction(providerIcon(provider), toQ(provider), &session, [&session, provider] {
            if (session.canRip())
                session.lookup.retrieveFrom(provider,
                                            QGuiApplication::keyboardModifiers() & Qt::ShiftModifier);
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

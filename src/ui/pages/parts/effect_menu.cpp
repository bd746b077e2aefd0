#include "ui/pages/parts/effect_menu.h"

#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/pages/logos.h"
#include "ui/toolkit/controls.h"

#include <QMenu>

#include <map>

// "VST v3" of "Reverb [VST v3]".
static XStr plugInKind(const QXDSPDesc &effect)
{
    return effect.name.SubStr(effect.name.ReverseFindChar(L'[') + 1, effect.name.Length() - 1);
}

QMenu *makeEffectMenu(QWidget *parent, const DSPChain &chain, bool forRipper,
                      const std::function<void(const QXDSPDesc &)> &add)
{
    const auto addItem = [parent, chain, add](QMenu *menu, const XStr &title, const QXDSPDesc *effect) {
        menu->addAction(effectLogo(effect->name), withoutMnemonics(toQ(title)), parent,
                        [add, effect] { add(*effect); })
            ->setEnabled(QXDSPDesc::canAddDSP(*effect, chain));
    };
    auto *const menu = new QMenu(parent);
    menu->setObjectName("effectMenu");
    for (const QXDSPDesc &effect : QXDSPDesc::listDSPs())
        if (!effect.hidden() && (forRipper ? effect.allowedInRipper() : effect.allowedOutsideRipper()))
            addItem(menu, effect.name, &effect);

    // The menu opens at once; the plug-ins join it when the disk has been searched for them.
    runInBackground(menu, [menu, addItem]() -> std::function<void()> {
        return [menu, addItem, &plugIns = QXDSPDesc::listPlugIns()] {
            std::map<XStr, QMenu *> sections;
            for (const QXDSPDesc &effect : plugIns)
                sections[plugInKind(effect)] = nullptr;
            menu->addSeparator();
            for (auto &[kind, section] : sections)
                section = menu->addMenu(effectLogo({}), toQ(kind) + " Effects");
            for (const QXDSPDesc &effect : plugIns)
                addItem(sections[plugInKind(effect)], effect.shorterName, &effect);
        };
    });
    return menu;
}

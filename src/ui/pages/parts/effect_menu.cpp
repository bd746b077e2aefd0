#include "ui/pages/parts/effect_menu.h"

#include "effects/plugins/lv2/description.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/pages/logos.h"
#include "ui/toolkit/controls.h"

#include <QMenu>

#include <map>

namespace
{

using Effects = std::vector<const QXDSPDesc *>;
using AddItem = std::function<void(QMenu *, const QXDSPDesc *)>;

Effects ofKind(const std::vector<QXDSPDesc> &plugIns, const XStr &kind)
{
    Effects effects;
    for (const QXDSPDesc &effect : plugIns)
        if (effect.name.EndsWith(L" [" + kind + L"]"))
            effects.push_back(&effect);
    return effects;
}

void addByMaker(QMenu *menu, const Effects &effects, const AddItem &addItem)
{
    std::map<XStr, Effects> makers;
    for (const QXDSPDesc *effect : effects)
        makers[LV2MakerOf(effect->path).Lower()].push_back(effect);
    for (const auto &[key, own] : makers) {
        if (!menu->isEmpty())
            menu->addSeparator();
        const QString maker = key.IsEmpty() ? "Unknown Maker" : toQ(LV2MakerOf(own.front()->path));
        menu->addAction(withoutMnemonics(maker))->setEnabled(false);
        for (const QXDSPDesc *effect : own)
            addItem(menu, effect);
    }
}

void addPlugIns(QMenu *menu, const std::vector<QXDSPDesc> &plugIns, const AddItem &addItem)
{
    if (!plugIns.empty())
        menu->addSeparator();
    for (const XStr kind : {L"LV2", L"VST v2", L"VST v3"}) {
        const Effects effects = ofKind(plugIns, kind);
        if (effects.empty())
            continue;
        QMenu *const section = menu->addMenu(effectLogo({}), toQ(kind) + " Effects");
        if (kind == L"LV2")
            addByMaker(section, effects, addItem);
        else
            for (const QXDSPDesc *effect : effects)
                addItem(section, effect);
    }
}

}   // namespace

QMenu *makeEffectMenu(QWidget *parent, const DSPChain &chain, bool forRipper,
                      const std::function<void(const QXDSPDesc &)> &add)
{
    const AddItem addItem = [parent, chain, add](QMenu *menu, const QXDSPDesc *effect) {
        const XStr &title = effect->shorterName.IsEmpty() ? effect->name : effect->shorterName;
        menu->addAction(effectLogo(effect->name), withoutMnemonics(toQ(title)), parent,
                        [add, effect] { add(*effect); })
            ->setEnabled(QXDSPDesc::canAddDSP(*effect, chain));
    };
    auto *const menu = new QMenu(parent);
    menu->setObjectName("effectMenu");
    for (const QXDSPDesc &effect : QXDSPDesc::listDSPs())
        if (!effect.hidden() && (forRipper ? effect.allowedInRipper() : effect.allowedOutsideRipper()))
            addItem(menu, &effect);

    // The menu opens at once; the plug-ins join it when the disk has been searched for them.
    runInBackground(menu, [menu, addItem]() -> std::function<void()> {
        return [menu, addItem, &plugIns = QXDSPDesc::listPlugIns()] { addPlugIns(menu, plugIns, addItem); };
    });
    return menu;
}

#include "ui/pages/parts/effect_menu.h"

#include "ui/models/text.h"
#include "ui/pages/logos.h"
#include "ui/toolkit/controls.h"

#include <QMenu>

#include <map>

// "VST v3" of "Reverb [VST v3]"; empty for a built-in effect.
static XStr plugInKind(const QXDSPDesc &effect)
{
    if (effect.shorterName.IsEmpty())
        return {};
    return effect.name.SubStr(effect.name.ReverseFindChar(L'[') + 1, effect.name.Length() - 1);
}

QMenu *makeEffectMenu(QWidget *parent, const DSPChain &chain, bool forRipper,
                      const std::function<void(const QXDSPDesc &)> &add)
{
    std::map<XStr, std::vector<const QXDSPDesc *>> byKind;
    for (const QXDSPDesc &effect : QXDSPDesc::listDSPs())
        if (!effect.hidden() && (forRipper ? effect.allowedInRipper() : effect.allowedOutsideRipper()))
            byKind[plugInKind(effect)].push_back(&effect);

    auto *const menu = new QMenu(parent);
    menu->setObjectName("effectMenu");
    for (const auto &[kind, effects] : byKind) {
        QMenu *section = menu;
        if (!kind.IsEmpty()) {
            menu->addSeparator();
            section = menu->addMenu(effectLogo({}), toQ(kind) + " Effects");
        }
        for (const QXDSPDesc *effect : effects) {
            const QString title = withoutMnemonics(toQ(kind.IsEmpty() ? effect->name : effect->shorterName));
            section->addAction(effectLogo(effect->name), title, parent, [add, effect] { add(*effect); })
                ->setEnabled(QXDSPDesc::canAddDSP(*effect, chain));
        }
    }
    return menu;
}

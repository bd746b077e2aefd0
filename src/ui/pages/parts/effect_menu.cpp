/*
 * Builds the menu from which the user adds an effect to a chain. makeEffectMenu wraps its
 * arguments in one addItem callback, uses it at once for the built-in effects, and passes it on
 * for a submenu per plug-in kind. Those submenus are filled immediately if the plug-ins are
 * already listed, and otherwise after a background search. The menu items keep plain pointers to
 * effect descriptions, so the lists that hold these must outlive the menu.
 */
#include "ui/pages/parts/effect_menu.h"

#include "core/text/letter_case.h"
#include "effects/plugins/lv2/description.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/pages/logos.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/long_menu.h"

#include <map>

namespace
{

using Effects = std::vector<const QXDSPDesc *>;
using AddItem = std::function<void(QMenu *, const QXDSPDesc *)>;

// Recognises the kind by the end of the name: "Echo [VST v3]" belongs to the kind "VST v3".
Effects effectsOfKind(const std::vector<QXDSPDesc> &plugIns, const XStr &kind)
{
    Effects effects;
    for (const QXDSPDesc &effect : plugIns)
        if (effect.name.EndsWith(L" [" + kind + L"]"))
            effects.push_back(&effect);
    return effects;
}

void addByMaker(QMenu *menu, const Effects &effects, const AddItem &addItem)
{
    // Folding the case puts the makers "Abc" and "ABC" in one group. The heading takes the
    // spelling of its first effect.
    std::map<XStr, Effects> makers;
    for (const QXDSPDesc *effect : effects)
        makers[FoldCase(LV2MakerOf(effect->path))].push_back(effect);
    for (const auto &[key, own] : makers) {
        if (!menu->isEmpty())
            menu->addSeparator();
        const QString maker = key.IsEmpty() ? "Unknown Maker" : toQ(LV2MakerOf(own.front()->path));
        menu->addAction(escapeMnemonics(maker))->setEnabled(false);
        for (const QXDSPDesc *effect : own)
            addItem(menu, effect);
    }
}

// Adds the submenu before the search for plug-ins has finished, and hides it if none were found: a menu that
// grows while it is open could extend beyond the screen.
void addPlugIns(QMenu *menu, const XStr &kind, const AddItem &addItem)
{
    QMenu *const section = new LongMenu(menu);
    section->setTitle(toQ(kind) + " Effects");
    section->setIcon(effectLogo({}));
    menu->addMenu(section);
    // Captures copies, because it can run after addPlugIns has returned and its reference
    // parameters are gone.
    const auto fill = [=] {
        const Effects effects = effectsOfKind(QXDSPDesc::listPlugIns(), kind);
        if (kind == L"LV2")
            addByMaker(section, effects, addItem);
        else
            for (const QXDSPDesc *effect : effects)
                addItem(section, effect);
        section->setEnabled(true);
        section->menuAction()->setVisible(!effects.empty());
    };
    if (QXDSPDesc::arePlugInsListed())
        return fill();
    section->setEnabled(false);
    // Only the search happens in the background. The function returns fill instead of calling it,
    // since widgets may only be changed in the main thread.
    runInBackground(menu, [fill]() -> std::function<void()> {
        QXDSPDesc::listPlugIns();
        return fill;
    });
}

}   // namespace

QMenu *makeEffectMenu(QWidget *parent, const DSPChain &chain, bool forRipper,
                      const std::function<void(const QXDSPDesc &)> &add)
{
    // The chain is copied, so items added after the search are also enabled or disabled according
    // to the chain at the time the menu was made.
    const AddItem addItem = [parent, chain, add](QMenu *menu, const QXDSPDesc *effect) {
        const XStr &title = effect->shorterName.IsEmpty() ? effect->name : effect->shorterName;
        menu->addAction(effectLogo(effect->name), escapeMnemonics(toQ(title)), parent,
                        [add, effect] { add(*effect); })
            ->setEnabled(QXDSPDesc::canAddDSP(*effect, chain));
    };
    auto *const menu = new LongMenu(parent);
    menu->setObjectName("effectMenu");
    for (const QXDSPDesc &effect : QXDSPDesc::listDSPs())
        if (!effect.hidden() && (forRipper ? effect.allowedInRipper() : effect.allowedOutsideRipper()))
            addItem(menu, &effect);
    menu->addSeparator();
    for (const wchar_t *kind : {L"LV2", L"VST v2", L"VST v3"})
        addPlugIns(menu, kind, addItem);
    return menu;
}

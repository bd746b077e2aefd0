#include "effects/plugins/lv2/description.h"
#include "support/own_settings.h"
#include "support/windows.h"
#include "ui/pages/page_sheet.h"
#include "ui/pages/parts/effect_menu.h"

#include <QMenu>
#include <QSlider>

TEST(LV2Page, IsReachedFromTheMenuAndStoresWhatWasSet)
{
    const OwnSettings folder;
    folder.Run("mkdir lv2; ln -s /usr/lib/lv2/mda.lv2 lv2");
    setenv("LV2_PATH", (folder / "lv2").c_str(), true);
    QWidget window;
    ChainEffect effect;
    QMenu *const menu =
        makeEffectMenu(&window, {}, false, [&](const QXDSPDesc &chosen) { effect.Path = chosen.path; });
    ASSERT_TRUE(waitUntil([&] { return menu->findChild<QMenu *>(); }));
    for (QAction *action : menu->findChildren<QAction *>())
        if (action->text() == "MDA Dynamics")
            action->trigger();
    ASSERT_FALSE(effect.Path.IsEmpty());

    editEffectSettings(effect, {}, &window,
                       [&](std::optional<XStr> options) { effect.Options = options.value_or(L""); });
    QDialog *const sheet = waitForSheet();
    QSlider *const ratio = sheet->findChild<QSlider *>("ratioSlider");
    ratio->setValue(ratio->maximum() / 4);
    checkLooks(sheet, "lv2");
    click(sheet, "accept");
    const LV2State state = LV2State::FromText(effect.Options);
    EXPECT_EQ(state.Controls, (std::map<XStr, float>{{L"ratio", 0.25F}}));
    EXPECT_TRUE(state.URI.EndsWith(L"/Dynamics"));
    closeAllWindows();
}

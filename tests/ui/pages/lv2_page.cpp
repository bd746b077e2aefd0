/*
 * Checks LV2 plug-in settings pages against real plug-ins from the system. Each test links chosen
 * bundles into a temporary settings folder and points LV2_PATH there before anything lists
 * plug-ins. One test drives a page directly, the other goes from effect menu to settings sheet,
 * and both read the result back through LV2State::FromText.
 */
#include "effects/plugins/lv2/description.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/pages/page_sheet.h"
#include "ui/pages/parts/effect_menu.h"
#include "ui/pages/special/special_pages.h"

#include <QMenu>
#include <QSlider>

#include <algorithm>
#include <cmath>

TEST(LV2Page, ScrollsManyControlsAndHasLogarithmicSliders)
{
    const SettingsFolder folder;
    folder.Run("mkdir lv2; ln -s /usr/lib/lv2/ZamGEQ31.lv2 /usr/lib/lv2/ZamEQ2.lv2 lv2");
    setenv("LV2_PATH", (folder / "lv2").c_str(), true);
    const auto open = [](const wchar_t *name) {
        const std::vector<PlugIn> installed = ListLV2PlugIns();
        const auto plugIn = std::ranges::find(installed, XStr(name), &PlugIn::ShorterName);
        // If the name was not found, the index equals the size and at() throws instead of reading
        // past the end.
        std::unique_ptr<SettingsPage> page = makeLV2Page(installed.at(plugIn - installed.begin()).Path);
        bool isReady = false;
        page->initialize([&](bool ready, const QString &) { isReady = ready; });
        EXPECT_TRUE(waitUntil([&] { return isReady; }));
        return page;
    };
    // The height limit holds only if the page scrolls its controls instead of growing with them.
    EXPECT_LT(open(L"ZamGEQ31")->minimumSizeHint().height(), 400);

    const std::unique_ptr<SettingsPage> page = open(L"ZamEQ2");
    QSlider *const slider = find<QSlider>(page.get(), "f1Slider");   // 20 to 14000 Hz
    slider->setValue((slider->minimum() + slider->maximum()) / 2);
    // Halfway on a logarithmic scale is the geometric mean, sqrt(20 * 14000), about 529 Hz; a
    // linear slider would give 7010.
    EXPECT_NEAR(LV2State::FromText(page->options()).Controls.at(L"f1"), std::sqrt(20 * 14000), 15);
    closeAllWindows();
}

TEST(LV2Page, OpensFromTheEffectMenuAndStoresItsValues)
{
    const SettingsFolder folder;
    folder.Run("mkdir lv2; ln -s /usr/lib/lv2/mda.lv2 lv2");
    setenv("LV2_PATH", (folder / "lv2").c_str(), true);
    QWidget window;
    ChainEffect effect;
    QMenu *const menu =
        makeEffectMenu(&window, {}, false, [&](const QXDSPDesc &chosen) { effect.Path = chosen.path; });
    // The submenu fills in later, so its actions can't be searched until it has entries.
    ASSERT_TRUE(waitUntil([&] { return !menu->findChild<QMenu *>()->isEmpty(); }));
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
    // Exact map equality also proves that controls left untouched are not stored.
    EXPECT_EQ(state.Controls, (std::map<XStr, float>{{L"ratio", 0.25F}}));
    EXPECT_TRUE(state.URI.EndsWith(L"/Dynamics"));
    closeAllWindows();
}

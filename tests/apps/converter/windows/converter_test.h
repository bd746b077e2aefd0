/*
 * Drives the converter's windows as a user would: it finds widgets by name, clicks them and polls
 * until the window shows what is expected. The helpers reach their widgets through host, which
 * starts as the launcher and is switched to the log window by startAgain, so that later calls act
 * on that one.
 */
#pragma once

#include "../home_folder.h"
#include "apps/converter/windows/app_delegate.h"
#include "conversion/config.h"
#include "ui/models/text.h"
#include "ui/panels/status_log.h"
#include "ui/toolkit/panel_host.h"

#include <QAbstractItemView>
#include <QComboBox>

// Starts each test with a window that shows the launcher.
class ConverterTest : public EmptyHomeTest
{
protected:
    template <class Panel>
    Panel *waitForPanel() const
    {
        // Asks the host again at each poll and once more at the end, since the window may exchange
        // its panel during the wait.
        const auto current = [&] { return dynamic_cast<Panel *>(host->currentPanel().get()); };
        if (!waitUntil([&] { return current() != nullptr; }))
            throw std::runtime_error("The window shows instead:\n" + textsOf(host).toStdString());
        return current();
    }
    void press(const char *button) const { click(host->currentPanel().get(), button); }
    [[nodiscard]] bool waitForText(const QString &text) const
    {
        return waitUntil([&] { return textsOf(host).contains(text); });
    }
    static void chooseItem(QWidget *parent, const char *list, const QString &title)
    {
        auto *const box = find<QComboBox>(parent, list);
        ASSERT_GE(box->findText(title), 0) << title.toStdString();
        box->setCurrentText(title);
        // QComboBox emits this signal by itself only when a user picks an item, so code that
        // listens to it would miss the choice made above.
        Q_EMIT box->activated(box->currentIndex());
    }
    static void answer(const QString &buttonText)
    {
        // Button texts can hold the & of a shortcut, which is removed from a copy before the
        // comparison. The first match is clicked.
        for (QAbstractButton *button : waitForSheet()->findChildren<QAbstractButton *>())
            if (button->text().remove('&') == buttonText)
                return button->click();
        FAIL() << textsOf(waitForSheet()).toStdString();
    }
    QAbstractItemModel &modelOf(const char *view) const
    {
        return *find<QAbstractItemView>(host->currentPanel().get(), view)->model();
    }
    // Makes this the default format, with "out" as its output folder.
    void setDefaultFormat(const wchar_t *encoder, const DSPChain &effects = {}) const
    {
        ZKTConfig config;
        config.setActiveProfileName(encoder);
        config.activeProfile()->output.fileNaming =
            ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(at("out")));
        // Without effects, those that the profile already has are left alone.
        if (!effects.empty())
            config.activeProfile()->output.dspEffects = effects;
        ASSERT_TRUE(config.saveAll());
    }

    void startAgain()   // which shows the log of the last run
    {
        delegate.applicationDidFinishLaunching({});
        host = ZKTPanelHostBase::findHostOf<ZKTStatusLogDialog>();
        ASSERT_TRUE(host);
    }

    ZKTAppDelegate delegate;
    QPointer<ZKTPanelHostBase> host = ZKTAppDelegate::newLauncher();
};

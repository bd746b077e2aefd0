/*
 * Runs the page of a VST effect without an editor through its modal dialogs, once cancelled and
 * once accepted. Both pages load a copy of the test plugin from a temporary home folder. The
 * callback's result tells the outcomes apart: 0 after cancelling, 1 after the message is accepted.
 */
#include "support/folders.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/pages/special/special_pages.h"

#include <QPointer>

TEST(VSTPage, CanBeCancelledAndAcceptsEffectsWithoutEditor)
{
    const SettingsFolder folder;
    folder.Run("mkdir .vst; cp " PROGRAM_FOLDER "/test-plugin.so .vst/Echo.so");
    const QByteArray home = qgetenv("HOME");
    qputenv("HOME", (folder / "").c_str());
    const XStr path = L"{VST}:" + PathFromOS(folder / ".vst/Echo.so");
    const std::unique_ptr<SettingsPage> cancelled = makeVSTPage(path), kept = makeVSTPage(path);
    // Restored before the assertion, which would otherwise leave the test with HOME still changed.
    qputenv("HOME", home);
    ASSERT_TRUE(cancelled && kept);

    QWidget window;
    window.show();
    int result = -1;
    cancelled->beginModal(&window, [&](int answer) { result = answer; });
    window.findChild<QDialog *>()->reject();
    EXPECT_EQ(result, 0);
    processEvents();

    kept->setOptions(L"Qw==");
    kept->beginModal(&window, [&](int answer) { result = answer; });
    // The dialog may be deleted or just hidden when loading ends; QPointer becomes null in the
    // first case, so the wait covers both.
    const QPointer<QDialog> progress = window.findChild<QDialog *>();
    ASSERT_TRUE(waitUntil([&] { return !progress || !progress->isVisible(); }));
    QDialog *const message = waitForSheet();
    EXPECT_TRUE(textsOf(message).contains("Echo has no editor"));
    message->accept();
    EXPECT_EQ(result, 1);
    EXPECT_EQ(kept->options(), L"Qw==");
    closeAllWindows();
}

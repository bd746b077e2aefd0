/*
 * Runs the ripper's main window against simulated drives and a local lookup server, with settings
 * and music in a folder of the test's own. A test shapes the disc and the server first, since
 * openWithDisc registers and inserts the disc as it is at that moment. Then it acts through the
 * view and judges the outcome by the session, the cells of the track list or the ripped files. The
 * helpers that read the session or the cells use the pointer set by openWindow, so they must not
 * run earlier.
 */
#pragma once

#include "apps/ripper/windows/main_view.h"
#include "core/application.h"
#include "support/environment.h"
#include "support/lookup_server.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/simulated_drives.h"
#include "support/windows.h"
#include "ui/toolkit/panel_host.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QMenu>
#include <QTableView>

// Gives each test an empty home folder, an empty drive, and lookup services without any releases.
class RipperTest : public testing::Test
{
protected:
    RipperTest()
    {
        SetAppFolder(RipperFolder, true);
        InstallFirstRunDefaults();
        XRegistry::SetDWORD(1, MetadataLookup::noManualSearchSetting);
        drives.Attach(0);
    }
    ~RipperTest() override
    {
        drives.Attach(0);   // removes the option "hold", so that waiting reads can finish
        // Members are destroyed only after this body, so the windows close while the drives, the
        // server and the folder still exist.
        closeAllWindows();
        ZKTDriveListWatcher2::shutdown();
    }

    void openWindow()
    {
        const auto panel = std::make_shared<CDRipperMainView>();
        view = panel.get();
        window = ZKTPanelHostBase::newWindow();
        window->setCurrentPanel(panel);
        window->activateWindow();
        // ASSERT returns only from this function, so after a failure here the calling test goes
        // on.
        ASSERT_TRUE(QTest::qWaitForWindowActive(window, 60'000));
    }
    static DiscRecord recordOf(const SimulatedDisc &disc)
    {
        std::vector<uint32_t> addresses;
        for (size_t track = 1; track <= disc.Tracks.size(); ++track)
            addresses.push_back(static_cast<uint32_t>(disc.Start(track)));
        // The end of the last track closes the list, so n tracks give n + 1 addresses: {0, 15000,
        // 30000, 48000} describes three tracks.
        addresses.push_back(static_cast<uint32_t>(disc.End(disc.Tracks.size())));
        return MakeDisc(addresses);
    }
    void addToLookupServer(const SimulatedDisc &disc, const LookupServer::Album &album)
    {
        server.AddAlbum(recordOf(disc), album);
    }
    // Inserts the disc, which the lookup finds as "Salt Almanac", and opens the window.
    void openWithDisc()
    {
        // The server has to know the disc before it is inserted, or the lookup could come first
        // and find nothing.
        addToLookupServer(disc, {.Cover = MakePicture(300, 300, 90)});
        drives.Insert(0, disc);
        openWindow();
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    }
    void reinsertDisc()
    {
        drives.Remove(0);
        // Without this wait isDiscReady could still be true for the old disc, and the last wait
        // would end at once.
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
        drives.Insert(0, disc);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    }
    bool isDiscReady() const { return session().canRip() && !session().isPreparing(); }

    RipperSession &session() const { return view->session(); }
    void setInProfile(const wchar_t *name, uint32_t value) const
    {
        XRegistry::SetDWORD(value, name, SettingsHive, session().settings.profile().registryKey().c_str());
    }
    QString cell(int row, TrackColumn column, int role = Qt::DisplayRole) const
    {
        return find<QTableView>(view, "tracks")
            ->model()
            ->index(row, static_cast<int>(column))
            .data(role)
            .toString();
    }
    QString status(int row) const { return cell(row, TrackColumn::RipState, Qt::AccessibleTextRole); }
    [[nodiscard]] bool waitForStatus(int row, const char *part) const
    {
        return waitUntil([&] { return status(row).contains(part); });
    }
    [[nodiscard]] bool waitForRip() const
    {
        // A rip that is requested but not yet started counts as unfinished, or the wait could end
        // before it begins.
        return waitUntil([this] { return !session().isRipping() && !session().isRipPending(); });
    }
    // Chooses a command from the context menu of the track list.
    void triggerForTrack(int row, const QString &title) const
    {
        auto *const tracks = find<QTableView>(view, "tracks");
        const QPoint place = tracks->visualRect(tracks->model()->index(row, 0)).center();
        QTest::mouseClick(tracks->viewport(), Qt::RightButton, {}, place);
        QContextMenuEvent event(QContextMenuEvent::Mouse, place, tracks->viewport()->mapToGlobal(place));
        QApplication::sendEvent(tracks->viewport(), &event);
        auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        // Titles are compared without their mnemonic marks, so "&Copy" matches "Copy". If the
        // title is missing or disabled, the menu closes without a failure.
        for (QAction *const action : menu->actions())
            if (action->text().remove('&') == title && action->isEnabled())
                return QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(action).center());
        menu->close();
    }
    static void typeInto(QWidget *field, const QString &text)
    {
        // Selecting everything first makes the typed keys replace the old text.
        QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(field, text);
    }

    std::string files() const
    {
        // Creating the folder first gives an empty list instead of an error if nothing was ripped,
        // and the C locale makes the order independent of the user's language.
        return folder.Run("mkdir -p home/Music && cd home && find Music -type f | LC_ALL=C sort");
    }
    XMem audioOf(const std::string &file) const
    {
        // Decodes only the audio, to bare 16-bit little-endian samples, so that neither a cover
        // nor a file header gets into the comparison with the disc.
        folder.Run("ffmpeg -v error -y -i 'home/" + file + "' -map 0:a -f s16le audio.raw");
        return folder.Read("audio.raw");
    }

    static constexpr const wchar_t *RipperFolder = L"Qxripper";
    const std::string album = "Music/Lantern Ferries/Salt Almanac/";

    SettingsFolder folder;
    // Its path comes from folder, so it has to be declared after it.
    EnvironmentChange home{"HOME", (folder / "home").c_str()};
    SimulatedDrives drives;
    LookupServer server;
    SimulatedDisc disc;
    ZKTPanelHostBase *window = nullptr;
    CDRipperMainView *view = nullptr;
};

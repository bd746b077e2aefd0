/*
 * Builds the start page from a heading, a row of tiles and a footer, and routes clicks and drops
 * to the tools. The constructor lays everything out once and then starts the update check. That
 * check reports through offerUpdate(), which stores the version and reveals a footer link that is
 * hidden until then. Tiles and drops act on the panel host, which is asked for at the moment of
 * use.
 */
#include "apps/converter/windows/launcher/launcher.h"

#include "apps/converter/state/update_check.h"
#include "apps/converter/windows/app_delegate.h"
#include "apps/converter/windows/batch/batch_window.h"
#include "apps/converter/windows/conversion/context.h"
#include "apps/converter/windows/launcher/tile.h"
#include "apps/converter/windows/options/config_window.h"
#include "core/application.h"
#include "ui/models/text.h"
#include "ui/panels/download_update_dialog.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/help.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QDialogButtonBox>

static constexpr int Margin = 32;

static QLayout *makeHeading()
{
    Label *const title = titleLabel("Vellumsong");
    QFont font = title->font();
    font.setPointSizeF(font.pointSizeF() * 1.45);
    title->setFont(font);
    // The small texts must have the same baseline as the title.
    const auto aside = [&](const QString &text) {
        auto *const label = new Label(text, Tone::Secondary);
        label->setAlignment(Qt::AlignBottom);
        // The bottom margin lifts the small text by the difference of the descents. If the title's
        // descent is 9 and the label's is 4, the margin is 5 and both baselines meet. This needs
        // the enlarged font, so the size is set before the lambda runs.
        label->setContentsMargins(0, 0, 0, QFontMetrics(font).descent() - label->fontMetrics().descent());
        return label;
    };
    QHBoxLayout *const row = rowLayout(nullptr, 0, 12);
    row->addWidget(title);
    // The stretch of 1 gives the spare width to the version, which pushes the hint to the right
    // edge.
    row->addWidget(aside(toQ(GetAppVersion())), 1);
    row->addWidget(aside("Drop files or folders here to convert them"));
    return row;
}

ZKTStartupDialog::ZKTStartupDialog()
{
    QVBoxLayout *const page = columnLayout(nullptr, Margin, 20);
    page->setContentsMargins(scaled(Margin), scaled(Metrics::pageMargin), scaled(Margin), scaled(Margin));
    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addLayout(page, 1);
    page->addLayout(makeHeading());
    page->addLayout(makeTiles());
    page->addStretch();
    all->addWidget(makeFooter());
    // Has to come after makeFooter(), because offerUpdate() uses updateLink_, which is null until
    // the footer is built.
    checkForUpdate(this, [this](const XStr &version) { offerUpdate(version); });
}

QLayout *ZKTStartupDialog::makeTiles()
{
    QHBoxLayout *const row = rowLayout(nullptr, 0, 12);
    const auto add = [&](const char *name, const char *title, const char *subTitle, Logo which, auto action) {
        auto *const tile = new QXLauncherApp(name, title, subTitle, logo(which));
        connect(tile, &QAbstractButton::clicked, this, action);
        row->addWidget(tile, 1);
        return tile;
    };
    // Kept because panelInitialFirstResponder() returns this tile for the initial keyboard focus.
    firstTile_ = add("batchConverter", "Batch Converter", "mass file conversion", Logo::BatchConverter,
                     [this] { ZKTBatchConvertDialog::startIn(host()); });
    add("musicConverter", "Music Converter", "convert one or more files", Logo::MusicConverter,
        [this] { QXConvertContext::startOpenFileDialog(host()); });
    add("ripper", "CD Ripper", "rip audio cds", Logo::Ripper, [this] { startRipper(); });
    add("help", "Help", "view help", Logo::Help, [this] { showUserGuide(this); });
    return row;
}

QWidget *ZKTStartupDialog::makeFooter()
{
    auto *const footer = new Footer(Margin);
    updateLink_ = linkButton("update", {});
    footer->addLeading(updateLink_);
    updateLink_->hide();
    connect(updateLink_, &QPushButton::clicked, this, [this] {
        // The version is read at the click, so the link uses the one stored last.
        // shared_from_this() requires that a shared pointer already owns this panel, which rules
        // out calling it in the constructor.
        host()->setCurrentPanel(
            std::make_shared<QXDownloadUpdateDialog>(updateToVersion_, shared_from_this()));
    });
    QPushButton *const configure = pushButton("configure", "&Advanced Settings", "gear");
    footer->buttons()->addButton(configure, QDialogButtonBox::ActionRole);
    connect(configure, &QPushButton::clicked, this, [this] { runSheet(new ZKTConfigPanel, this); });
    return footer;
}

void ZKTStartupDialog::offerUpdate(const XStr &version)
{
    updateToVersion_ = version;
    // A plain "&" in a button text would mark a shortcut key, as in "&Advanced Settings", so the
    // version is escaped.
    updateLink_->setText("update to " + escapeMnemonics(toQ(version)));
    updateLink_->show();
}

void ZKTStartupDialog::startRipper()
{
    openRipper(this, {}, [this] {
        // The callback closes the window only while this panel is still the current one; otherwise
        // it would close a window that shows another panel.
        if (host() && host()->currentPanel().get() == this)
            host()->close();
    });
}

void ZKTStartupDialog::panelDrop(const XStrList &locations)
{
    openLocations(locations, host());
}

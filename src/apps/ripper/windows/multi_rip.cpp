/*
 * Builds a panel that lists the drives in which a disc is found, and turns that list into one main
 * window per drive. When WatchedDrives reports a change, refresh() copies the names into the
 * string model behind the table, and the button works from that model. Drives are matched to
 * windows by name alone.
 */
#include "apps/ripper/windows/multi_rip.h"

#include "apps/ripper/windows/main_view.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"
#include "ui/toolkit/window_placement.h"

#include <QDialogButtonBox>
#include <QHeaderView>

#include <utility>

CDRipperMultiRip::CDRipperMultiRip() : go_(primaryButton("go", "&Go"))
{
    auto *const table = new ZKTTableView("drives", "Drives");
    table->setModel(&names_);
    table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    table->setSelectionMode(QAbstractItemView::NoSelection);
    table->horizontalHeader()->hide();
    table->setStretchColumn(0);
    table->setEmptyMessage("disc", "Searching...");
    auto *const drives = new Group("Drives", 4);
    drives->body()->addWidget(table);

    QVBoxLayout *const page = columnLayout(nullptr, Metrics::pageMargin);
    page->addWidget(titleLabel(panelName()));
    page->addWidget(noteLabel("Insert an audio CD into two drives or more. Each gets a window of its own."));
    page->addSpacing(scaled(Metrics::gap));
    page->addWidget(drives, 1);
    auto *const footer = new Footer;
    footer->buttons()->addButton(go_, QDialogButtonBox::AcceptRole);
    QVBoxLayout *const column = columnLayout(this, 0, 0);
    column->addLayout(page, 1);
    column->addWidget(footer);

    connect(go_, &QPushButton::clicked, this, &CDRipperMultiRip::onGo);
    connect(&drives_, &WatchedDrives::changed, this, &CDRipperMultiRip::refresh);
    refresh();
}

void CDRipperMultiRip::refresh()
{
    QStringList names;
    for (const auto &[name, disc] : drives_.discs())
        names << toQ(name);
    names_.setStringList(names);
    // One disc needs no second window, so the button waits for two. Enabling comes first because
    // Qt ignores setFocus() on a disabled widget.
    go_->setEnabled(names.size() >= 2);
    go_->setFocus();
}

// Returns the window that shows the disc in this drive, or null.
static ZKTPanelHostBase *findWindowOf(const XStr &drive)
{
    for (ZKTPanelHostBase *const window : ZKTPanelHostBase::allInstances()) {
        auto *const view = dynamic_cast<CDRipperMainView *>(window->rootPanel().get());
        // A main view without a drive is passed over before its name is read.
        if (view && view->session().drive() && view->session().drive()->name() == drive)
            return window;
    }
    return nullptr;
}

// In a second window for the same disc, the user would not see the titles that were typed in the first.
void CDRipperMultiRip::onGo()
{
    ZKTPanelHostBase *own = host(), *previous = nullptr;
    QList<ZKTPanelHostBase *> opened;
    // The list is a copy and the loop touches no member, so it can go on after this window's panel
    // has been replaced.
    for (const QString &name : names_.stringList()) {
        ZKTPanelHostBase *window = findWindowOf(toX(name));
        if (window) {
            window->bringToFront();
        } else {
            // With D, E and F listed and E already open, D takes over this window, E is raised,
            // and F gets a new window beside E.
            window = own ? std::exchange(own, nullptr) : ZKTPanelHostBase::newWindow();
            window->setCurrentPanel(std::make_shared<CDRipperMainView>(toX(name)));
            if (previous)
                window->move(positionBeside(previous, window->size()));
            opened << window;
        }
        previous = window;
    }
    for (ZKTPanelHostBase *const window : opened)   // an older one may be maximised, and would hide them
        window->bringToFront();
    // own is still set only if no drive took this window over, for instance because all had one
    // already.
    if (own)
        own->closeWithoutAsking();
}

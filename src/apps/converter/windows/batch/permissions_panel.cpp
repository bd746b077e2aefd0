/*
 * Tests whether the user's Documents and Desktop folders can be listed, and builds the page that
 * is shown when one of them is refused. The page leads on to the panel it was given, and can
 * switch off the test for later.
 */
#include "apps/converter/windows/batch/permissions_panel.h"

#include "apps/converter/windows/commands.h"
#include "core/settings/settings.h"
#include "platform/folders.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/help.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>

#include <dirent.h>

static constexpr const wchar_t *SuppressSetting = L"SuppressPermissionsPrompt";

static bool isListingRefused(const std::string &folder)
{
    DIR *const entries = opendir(folder.c_str());
    // Only a refusal counts. A folder that doesn't exist gives ENOENT, so the result is false and
    // it causes no warning. errno must be read here, before another call can change it.
    if (!entries)
        return errno == EACCES || errno == EPERM;
    closedir(entries);
    return false;
}

bool QXProbePermissionsView::probeIfNeeded()
{
    // The setting comes first, so that no folder is opened once the user has switched the page
    // off. One refused folder is enough for the warning.
    return !XRegistry::GetDWORD(SuppressSetting) &&
           (isListingRefused(FindUserFolder(UserFolder::Documents)) ||
            isListingRefused(FindUserFolder(UserFolder::Desktop)));
}

QXProbePermissionsView::QXProbePermissionsView(PanelPtr panelContinueTo)
    : panelContinueTo_(std::move(panelContinueTo))
{
    Label *const message = headingLabel("Vellumsong requires permission to read your files and folders.");
    message->setWordWrap(true);
    QPushButton *const instructions = linkButton("instructions", "View instructions");
    connect(instructions, &QPushButton::clicked, this, [this] { showUserGuide(this, panelHelpURL()); });
    QVBoxLayout *const words = columnLayout();
    words->addWidget(message);
    words->addWidget(
        noteLabel("Your Documents or Desktop folder could not be read. Folders that are refused stay "
                  "empty in the batch converter."));
    words->addWidget(instructions, 0, Qt::AlignLeft);
    words->addStretch();
    QHBoxLayout *const page = rowLayout(nullptr, Metrics::pageMargin, Metrics::groupGap);
    page->addWidget(new IconLabel(icon("shield-lock", Tone::Warning), 48), 0, Qt::AlignTop);
    page->addLayout(words, 1);

    auto *const notAgain = new QCheckBox("&Do not show this again");
    notAgain->setObjectName("notAgain");
    // The setting is written at each change and not with Continue. Clearing the box again stores
    // 0, which turns the test back on.
    connect(notAgain, &QCheckBox::toggled, this, [](bool checked) {
        (void)XRegistry::SetDWORD(checked, SuppressSetting);   // the page is then shown again
    });
    auto *const footer = new Footer;
    footer->addLeading(notAgain);
    addPrimaryButton(footer, "continue", "&Continue", [this] { host()->setCurrentPanel(panelContinueTo_); });

    QVBoxLayout *const all = columnLayout(this, 0, 0);
    all->addLayout(page, 1);
    all->addWidget(footer);
}

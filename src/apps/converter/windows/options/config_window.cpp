/*
 * Puts together the advanced settings window from its pages, a help button and a Close button. The
 * pages commit their own settings, and the window only decides their order and titles. VersionPage
 * is defined here because it shows the name, the version and a link to the guide, and has no
 * settings.
 */
#include "apps/converter/windows/options/config_window.h"

#include "apps/converter/windows/options/batch_page.h"
#include "apps/converter/windows/options/converter_page.h"
#include "core/application.h"
#include "ui/models/text.h"
#include "ui/panels/codec_settings.h"
#include "ui/panels/diagnostics_settings.h"
#include "ui/panels/internet_settings.h"
#include "ui/panels/tagging_settings.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/help.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"

namespace
{

class VersionPage : public QXPanelCommit
{
public:
    VersionPage()
    {
        QPushButton *const guide = linkButton("support", "Open the user guide");
        connect(guide, &QPushButton::clicked, this, [this] { showUserGuide(this); });
        QVBoxLayout *const column = columnLayout(this);
        column->addStretch(2);
        for (QWidget *line : std::initializer_list<QWidget *>{
                 new IconLabel(logo(Logo::MusicConverter), 96), titleLabel(toQ(GetAppName())),
                 new Label("Version " + toQ(GetAppVersion()), Tone::Secondary), guide})
            column->addWidget(line, 0, Qt::AlignHCenter);
        // With 2 parts of the free height above and 3 below, the lines stand slightly above the
        // middle.
        column->addStretch(3);
    }
    // Nothing on this page can be edited, so there is nothing to write.
    void panelCommit() override {}
};

}   // namespace

ZKTConfigPanel::ZKTConfigPanel() : OptionsWindow("Advanced Settings")
{
    // Each page is passed as a function that creates it, which leaves the moment of creation to
    // the window.
    addPage("Version", "info-circle", [] { return new VersionPage; });
    addPage("Codecs", "file-earmark-music", [] { return new ZKTConfigPanelCodecs; });
    addPage("Internet", "globe", [] { return new QXInternetSettings; });
    addPage("Converter", "arrow-left-right", [] { return new ZKTConfigPanelConverter; });
    addPage("Tagging", "tags", [] { return new ZKTConfigPanelTagging; });
    addPage("Batch Converter", "collection", [] { return new QXConfigPanelBatchConverter; });
    addPage("Diagnostics", "activity", [] { return new ZKTConfigPanelDiagnostics(true); });
    footer()->addLeading(helpButton("settings"));
    addAcceptButton("Close");
    setPreferredSize(940, 600);
}

void ZKTConfigPanel::reject()
{
    // Rejecting, which Escape does in a Qt dialog, must not simply drop what was changed on the
    // pages.
    acceptOrDiscard();
}

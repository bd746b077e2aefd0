/*
 * Configures a VST effect through an editor that runs in the background while a sheet waits. The
 * sheet closes either because the user cancels or because a result has arrived, and both ways lead
 * through its callback to handleResult(). That stores new options if there are any and reports 1
 * for success or 0 otherwise. The event cancel_ links the two sides: it tells the editor to stop
 * and marks late results as unwanted.
 */
#include "core/threads/events.h"
#include "effects/plugins/vst/editor.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/pages/special/special_pages.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/sheets.h"

#include <QPointer>
#include <QVBoxLayout>

namespace
{

// Has no controls: the helper program opens the plug-in's editor, and a sheet lets the user cancel.
class QXVSTConfig : public SettingsPage
{
public:
    explicit QXVSTConfig(QXVSTEffect effect) : effect_(std::move(effect)) { cancel_.Open(); }
    // Tells an editor that is still running to stop when the page goes away.
    ~QXVSTConfig() override { cancel_.Set(); }

    void setOptions(const XStr &options) override { options_ = options; }
    XStr options() const override { return options_; }
    bool beginModal(QWidget *parent, std::function<void(int)> done) override;

private:
    void handleResult(QWidget *parent, const std::function<void(int)> &done);

    const QXVSTEffect effect_;
    XStr options_;
    XEvent cancel_;
    // Starts as cancelled, so a sheet closed before a result arrives is handled as a cancellation.
    VSTEditorResult result_ = {VSTEditorResult::Cancelled};
};

bool QXVSTConfig::beginModal(QWidget *parent, std::function<void(int)> done)
{
    // Becomes null when the sheet is destroyed, which the background result checks.
    const QPointer<Sheet> sheet = new Sheet(toQ(effect_.shownName()));
    sheet->body()->addWidget(headingLabel(toQ(effect_.name) + " opens in a window of its own."));
    sheet->body()->addWidget(noteLabel("Close that window to keep your settings."));
    sheet->addCancelButton();
    sheet->setPreferredSize(420);
    runSheet(sheet, parent, [=, this](int) {
        cancel_.Set();
        handleResult(parent, done);
    });
    // The background work gets copies and doesn't read the page's members. The function it returns
    // touches the sheet and the page, so it has to run on their thread.
    runInBackground(this, [this, sheet, effect = effect_, options = options_, cancel = cancel_] {
        return [this, sheet, result = RunVSTEditor(effect, options, cancel.Descriptor())] {
            // The sheet was closed first and its outcome already handled, so the result is
            // dropped.
            if (!sheet || cancel_.IsSet())
                return;
            // Stored before the sheet is accepted, because closing it leads to handleResult(),
            // which reads it.
            result_ = result;
            sheet->accept();
        };
    });
    return true;
}

void QXVSTConfig::handleResult(QWidget *parent, const std::function<void(int)> &done)
{
    // The text holds the new options after Saved, but the error message after Failed. Each case
    // calls done() once, after the message if there is one.
    switch (result_.Outcome) {
    case VSTEditorResult::Saved:
        options_ = result_.Text;
        return done(1);
    case VSTEditorResult::NoEditor:   // the effect can still be used
        return tell(parent, toQ(effect_.name) + " has no editor that can be shown.",
                    "Its settings stay as they are.", [done] { done(1); });
    case VSTEditorResult::Failed:
        return tell(parent, "Could not configure " + toQ(effect_.name) + ".", toQ(result_.Text),
                    [done] { done(0); });
    case VSTEditorResult::Cancelled:
        return done(0);
    }
}

}   // namespace

std::unique_ptr<SettingsPage> makeVSTPage(const XStr &path)
{
    const std::optional<QXVSTEffect> effect = QXVSTTools::find(path);
    return effect ? std::make_unique<QXVSTConfig>(*effect) : nullptr;
}

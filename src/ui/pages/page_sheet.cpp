/*
 * Shows settings pages in sheets and hands the edited options to a callback. Both edit functions
 * create a page, give it the options and pass it to a PageSheet, which returns the options only if
 * it was accepted. Effect pages take more steps: beginModal() can replace the sheet, and
 * initialize() must report success before one is opened. Until the sheet takes over an effect
 * page, the parent widget owns it.
 */
#include "ui/pages/page_sheet.h"

#include "engine/queries/effect_descriptor.h"
#include "ui/models/text.h"
#include "ui/pages/logos.h"
#include "ui/pages/page_index.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QScrollArea>

namespace
{

using Done = std::function<void(std::optional<XStr>)>;

class PageSheet : public Sheet
{
public:
    PageSheet(const XStr &title, const QIcon &logo, std::unique_ptr<SettingsPage> page)
        : Sheet(toQ(title)), page_(page.get())
    {
        QHBoxLayout *const heading = rowLayout(nullptr, 0, 10);
        heading->addWidget(new IconLabel(logo, 24));
        heading->addWidget(titleLabel(toQ(title)), 1);
        body()->addLayout(heading);
        // Both are read before the page is moved away. A page with its own cards takes the spare
        // height; otherwise a stretch below the card takes it.
        const bool grows = page->hasOwnCards(), scrolls = !page->scrollsByItself();
        const auto height = grows ? ScrollAreaHeight::Any : ScrollAreaHeight::FullContent;
        QWidget *const content = wrapInCard(std::move(page));
        body()->addWidget(scrolls ? scrollArea(content, height) : content, grows);
        if (!grows)
            body()->addStretch();
        addCancelButton();
        addAcceptButton();
        setPreferredSize(grows ? 740 : 560, grows ? 664 : 0);
    }

    void run(QWidget *parent, Done done)
    {
        runSheet(this, parent, [this, done = std::move(done)](int result) {
            done(result == 1 ? std::optional(page_->options()) : std::nullopt);
        });
    }

    void accept() override
    {
        // A field or cell editor stores its value when it loses the focus.
        if (QWidget *const editor = focusWidget())
            editor->clearFocus();
        // Runs after the editor has stored its value. If the page is not valid, the sheet stays
        // open.
        if (page_->validate())
            Sheet::accept();
    }

private:
    // Not owned here: the widget that contains the page deletes it.
    SettingsPage *page_;
};

}   // namespace

QWidget *wrapInCard(std::unique_ptr<SettingsPage> page)
{
    if (page->hasOwnCards())
        return page.release();
    auto *const card = new Card;
    card->body()->addWidget(page.release());
    return card;
}

void editEncoderSettings(const XStr &encoder, const XStr &options, const PageContext &context,
                         QWidget *parent, std::function<void(const XStr &)> confirmed)
{
    std::unique_ptr<SettingsPage> page = ZKTEncoderPageIndex::createFor(encoder, context);
    if (!page)
        return tell(parent, "This encoder has no settings.");
    page->setOptions(options);
    (new PageSheet(encoder, codecLogo(encoder), std::move(page)))
        ->run(parent, [=](std::optional<XStr> edited) {
            if (edited)
                confirmed(*edited);
        });
}

void editEffectSettings(const ChainEffect &effect, const PageContext &context, QWidget *parent, Done done)
{
    const QXDSPDesc *const description = QXDSPDesc::findDSP(effect.Path);
    SettingsPage *const page = ZKTDSPPageIndex::createForObj(description, context).release();
    // This also covers an effect that was not found, so description is not null below.
    if (!page)
        return;
    page->setParent(parent);   // hidden until a sheet contains it
    page->hide();
    page->setOptions(effect.Options);
    const auto finish = [page, done](int result) {
        // deleteLater() waits for the event loop, so options() can still be read on the next line.
        page->deleteLater();
        done(result == 1 ? std::optional(page->options()) : std::nullopt);
    };
    // If this returns true, no sheet is opened, and finish is the way to end the editing.
    if (page->beginModal(parent, finish))
        return;
    page->initialize([=](bool isReady, const QString &error) {
        if (isReady) {
            auto *const sheet = new PageSheet(description->name, effectLogo(description->name),
                                              std::unique_ptr<SettingsPage>(page));
            // Undoes the hide() above, which would otherwise stay in force inside the sheet.
            page->show();
            sheet->run(parent, done);
        } else if (error.isEmpty()) {
            // Ends without a message; done is still called, but without options.
            finish(0);
        } else {
            tell(parent, error, {}, [finish] { finish(0); });
        }
    });
}

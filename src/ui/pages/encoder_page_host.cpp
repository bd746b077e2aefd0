#include "ui/pages/encoder_page_host.h"

#include "ui/pages/page_index.h"
#include "ui/pages/page_sheet.h"
#include "ui/toolkit/layouts.h"

EncoderPageHost::EncoderPageHost(PageContext context, QWidget *parent)
    : QWidget(parent), context_(std::move(context))
{
    setObjectName("encoderPage");
    columnLayout(this);
}

void EncoderPageHost::setEncoder(const XStr &name, const XStr &options)
{
    // Skips unchanged options, since windows update all their controls after every change, including those
    // made on this page.
    if (page_ && name == encoder_ && options == options_)
        return;
    if (page_) {
        page_->disconnect(this);
        content_->hide();
        content_->setParent(nullptr);
        content_->deleteLater();   // the call may come from one of its controls
    }
    encoder_ = name;
    options_ = options;
    std::unique_ptr<SettingsPage> page = ZKTEncoderPageIndex::createFor(name, context_);
    page_ = page.get();
    if (!page)
        return;
    page->setOptions(options_);
    options_ = page->options();
    connect(page_, &SettingsPage::changed, this, [this] {
        options_ = page_->options();
        Q_EMIT optionsChanged(XStr(options_));
    });
    content_ = wrapInCard(std::move(page));
    layout()->addWidget(content_);
    content_->show();
    // New widgets are added at the end of the Tab order. Windows that are not visible yet set the order when
    // they are shown.
    if (window()->isVisible())
        orderTabsByLayout(window());
}

bool EncoderPageHost::validate()
{
    // An open cell editor stores its value when it loses the focus.
    if (QWidget *const editor = focusWidget(); editor && editor->hasFocus())
        editor->clearFocus();
    return !page_ || page_->validate();
}

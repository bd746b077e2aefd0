#pragma once

#include "ui/pages/page_context.h"

#include <QWidget>

class SettingsPage;

// Shows the settings page of the selected encoder on a card; for "[Multi Encoder]", the page is the list of
// encoders. Its height depends on its width, which can be as small as 290 pixels.
class EncoderPageHost : public QWidget
{
    Q_OBJECT

public:
    explicit EncoderPageHost(PageContext context = {}, QWidget *parent = nullptr);

    void setContext(PageContext context) { context_ = std::move(context); }   // used from the next page on
    // Doesn't emit optionsChanged(). Use options() afterwards, which contains the page's defaults if the
    // given string is empty.
    void setEncoder(const XStr &name, const XStr &options);
    const XStr &encoder() const { return encoder_; }
    const XStr &options() const { return options_; }   // always matches the controls
    // Call this before starting a conversion or accepting a dialog. If it returns false, the page has shown
    // the reason.
    bool validate();

Q_SIGNALS:
    void optionsChanged(const XStr &options);   // by the user

private:
    PageContext context_;
    XStr encoder_;
    XStr options_;
    QWidget *content_ = nullptr;
    SettingsPage *page_ = nullptr;
};

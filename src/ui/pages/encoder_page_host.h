#pragma once

#include "ui/pages/page_context.h"

#include <QWidget>

class SettingsPage;

// The settings page of the chosen encoder, on its card; for "[Multi Encoder]" that is the list of encoders.
// Its height follows its width, down to 290 pixels.
class EncoderPageHost : public QWidget
{
    Q_OBJECT

public:
    explicit EncoderPageHost(PageContext context = {}, QWidget *parent = nullptr);

    void setContext(PageContext context) { context_ = std::move(context); }   // for the next page
    // No signal. Take options() afterwards: where the given string is empty, it holds the page's defaults.
    void setEncoder(const XStr &name, const XStr &options);
    const XStr &encoder() const { return encoder_; }
    const XStr &options() const { return options_; }   // always what the controls show
    // Ask before converting or accepting. A page that refuses tells the user why.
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

#pragma once

#include "ui/pages/form.h"
#include "ui/pages/settings_page.h"

// The settings page that a table describes. Pages with widgets of their own derive from it, and keep what
// those edit in the form's values.
class TablePage : public SettingsPage
{
public:
    TablePage(PageTable table, PageContext context);

    void setOptions(const XStr &options) override;
    XStr options() const override;
    bool validate() override { return form_->validate(); }

protected:
    Form *form() const { return form_; }
    virtual void refresh() {}   // after the values were set or changed

private:
    Form *form_;
    std::optional<XStr> unchanged_;
};

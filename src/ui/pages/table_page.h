#pragma once

#include "ui/pages/form.h"
#include "ui/pages/settings_page.h"

// A settings page that shows a table. Pages with special widgets derive from it, and store the values of
// these widgets in the form.
class TablePage : public SettingsPage
{
public:
    TablePage(PageTable table, PageContext context);

    void setOptions(const XStr &options) override;
    XStr options() const override;
    bool validate() override { return form_->validate(); }

protected:
    Form *form() const { return form_; }
    virtual void refresh() {}   // called after values were set or changed

private:
    Form *form_;
    std::optional<XStr> unchangedOptions_;
};

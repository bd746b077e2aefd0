/*
 * Connects a form with the option text, returning the completed original text until the user
 * changes a value.
 */
#include "ui/pages/table_page.h"

#include "ui/pages/tables/option_strings.h"
#include "ui/toolkit/layouts.h"

TablePage::TablePage(PageTable table, PageContext context)
    : form_(new Form(std::move(table), std::move(context)))
{
    columnLayout(this)->addWidget(form_);
    connect(form_, &Form::changed, this, [this] {
        // Dropped first, as refresh() and listeners of changed() may ask for options(), which must
        // then be written from the form.
        unchangedOptions_.reset();
        refresh();
        Q_EMIT changed();
    });
}

void TablePage::setOptions(const XStr &options)
{
    form_->setValues(readOptions(form_->table(), options));
    unchangedOptions_ = completeOptions(form_->table(), options);
    refresh();
}

XStr TablePage::options() const
{
    return unchangedOptions_ ? *unchangedOptions_ : writeOptions(form_->table(), form_->values());
}

#pragma once

#include "ui/pages/page_context.h"
#include "ui/pages/tables/field.h"

#include <QWidget>

class ColumnsLayout;

// Shows the controls of a page table. It has no margins; fields before the first FieldKind::Group are not on
// a card. Rows are rearranged when the form gets narrow.
//
//     auto *form = new Form(table);
//     form->setValues(readSettings(table));
//     …
//     if (form->validate() && !writeSettings(form->table(), form->values()))
class Form : public QWidget
{
    Q_OBJECT

public:
    explicit Form(PageTable table, PageContext context = {}, QWidget *parent = nullptr);
    ~Form() override;

    const PageTable &table() const { return table_; }
    const PageContext &context() const { return context_; }
    const Values &values() const { return values_; }
    void setValues(Values values);                    // doesn't emit changed()
    void change(std::wstring_view id, Value value);   // like a change by the user
    // The same for a path that was picked, also if it is equal: it may be on another disk now.
    void pick(std::wstring_view id, Value path);
    // Runs the table's check, and shows its message if a value is not valid.
    bool validate();

    void setCustomWidget(std::wstring_view id,
                         QWidget *widget);          // for a FieldKind::Custom; the form owns it
    void setGroupColumns(int columns);              // the most groups side by side; default 1
    QWidget *control(std::wstring_view id) const;   // its objectName is the id

Q_SIGNALS:
    void changed(const XStr &id);         // by the user
    void buttonClicked(const XStr &id);   // a FieldKind::Button

private:
    std::optional<ValidationError> findError() const;
    struct Row;

    void addRows();
    QWidget *makeRow(const Field &field, bool isOnCard);
    void addAdvancedButton(QLayout *rows);
    void refresh();
    void openAdvanced();

    PageTable table_;
    PageContext context_;
    Values values_;
    std::vector<Row> rows_;
    ColumnsLayout *groups_ = nullptr;
    bool isRefreshing_ = false;
};

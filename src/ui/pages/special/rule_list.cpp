/*
 * Shows tag rules in a table whose model holds the text being edited, while rules_ holds the
 * result for the owner. setRules() fills the model without a signal. Edits, additions and removals
 * by the user all end in updateRules(), which reads the whole model back into rules_ and emits
 * changed(). An open cell editor isn't part of the model yet, so callers use commitEdit() before
 * they rely on the rules.
 */
#include "ui/pages/special/rule_list.h"

#include "ui/models/tag_names.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/row_buttons.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QMenu>
#include <QStandardItemModel>

namespace
{

constexpr int KindRole = Qt::UserRole;

// Shows the placeholder when the text is empty and the cell is editable. The edit role still gives
// the empty text, so a hint such as "[remove]" doesn't become part of a rule.
class RuleItem : public QStandardItem
{
public:
    RuleItem(const XStr &text, QString placeholder)
        : QStandardItem(toQ(text)), placeholder_(std::move(placeholder))
    {
    }

    QVariant data(int role) const override
    {
        if (role != Qt::DisplayRole && role != PlaceholderRole)
            return QStandardItem::data(role);
        const QString text = QStandardItem::data(Qt::EditRole).toString();
        const bool showsPlaceholder = text.isEmpty() && isEditable();
        return role == PlaceholderRole ? QVariant(showsPlaceholder) : showsPlaceholder ? placeholder_ : text;
    }

private:
    QString placeholder_;
};

QStandardItem *makeItem(const RuleList::Column &column, const XStr &text)
{
    const RuleList::Content content = column.content;
    auto *const item = new RuleItem(text, column.placeholder);
    if (content == RuleList::Content::TagName || content == RuleList::Content::TagNameOrArtwork) {
        QStringList names = ZKTTagNameList();
        // The list of tag names must end with the artwork entry, which this column doesn't offer.
        if (content == RuleList::Content::TagName)
            names.removeLast();
        item->setData(names, SuggestionsRole);
    }
    item->setData(content == RuleList::Content::Lines, MultiLineRole);
    if (content == RuleList::Content::DeletionKind) {
        // The cell shows a phrase instead of the stored value, so the value is kept in a role of
        // its own for updateRules().
        item->setData(toQ(text), KindRole);
        item->setText(text == DeleteAllTags  ? "All tags"
                      : text == DeleteOneTag ? "The tag"
                                             : "All tags except");
        item->setEditable(false);
    }
    return item;
}

}   // namespace

RuleList::RuleList(const char *name, const QString &heading, const QString &emptyMessage, Column first,
                   Column second, std::vector<NewRule> newRules)
    : Group(heading, 4), columns_{first, second}, model_(new QStandardItemModel(0, 2, this)),
      table_(new ZKTTableView(name, heading))
{
    model_->setHorizontalHeaderLabels({first.title, second.title});
    table_->setModel(model_);
    table_->setStretchColumn(1);
    table_->setColumnWidth(0, scaled(140));
    table_->setAutoRowHeight(true);
    table_->setEmptyMessage({}, emptyMessage);
    table_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    table_->setMinimumHeight(scaled(4 * Metrics::rowHeight));
    body()->addWidget(table_);

    // A single kind of rule is added at once; several are offered in a menu. The actions copy
    // their choice, so they don't depend on the loop variable.
    const auto addOrChoose = [this, newRules = std::move(newRules)] {
        if (newRules.size() == 1)
            return add(newRules.front().rule);
        auto *const menu = new QMenu(this);
        for (const NewRule &choice : newRules)
            menu->addAction(choice.command, this, [this, choice] { add(choice.rule); });
        popUpMenu(menu, add_);
    };
    const auto remove = [this] {
        removeSelectedRows(*table_);
        // Removing rows doesn't emit itemChanged, so the rules have to be read again here.
        updateRules();
    };
    add_ = addRowButtons(*this, *table_, {"Add Rule", "Remove Rule", addOrChoose, remove});
    connect(model_, &QStandardItemModel::itemChanged, this, &RuleList::updateRules);
}

void RuleList::setRules(const TagRuleList &rules)
{
    // Keeps the rows when an owner hands back the rules this list has just reported. Rebuilding
    // them would disturb the user's selection and editing.
    if (rules == rules_)
        return;
    rules_ = rules;
    model_->setRowCount(0);
    for (const TagRule &rule : rules)
        appendRow(rule);
}

void RuleList::commitEdit()
{
    table_->commitEdit();
}

void RuleList::appendRow(const TagRule &rule)
{
    QStandardItem *const second = makeItem(columns_[1], rule.second);
    // A rule that deletes all tags needs no tag name. Set before the row joins the model, so that
    // it doesn't trigger itemChanged.
    second->setEditable(columns_[0].content != Content::DeletionKind || rule.first != DeleteAllTags);
    model_->appendRow({makeItem(columns_[0], rule.first), second});
}

void RuleList::add(const TagRule &rule)
{
    commitEdit();
    appendRow(rule);
    updateRules();
    // Editing starts in the first editable cell. For "The tag" that is column 1, as the kind is
    // fixed, and for "All tags" no editor opens.
    const int row = model_->rowCount() - 1, column = model_->item(row, 0)->isEditable() ? 0 : 1;
    if (model_->item(row, column)->isEditable())
        table_->beginEdit(row, column);
}

void RuleList::updateRules()
{
    const int firstRole = columns_[0].content == Content::DeletionKind ? KindRole : int{Qt::EditRole};
    rules_.clear();
    for (int row = 0; row < model_->rowCount(); ++row)
        rules_.emplace_back(toX(model_->item(row, 0)->data(firstRole).toString()),
                            toX(model_->item(row, 1)->data(Qt::EditRole).toString()));
    Q_EMIT changed();
}

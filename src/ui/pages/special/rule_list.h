#pragma once

#include "ui/pages/tables/effects/tag_rules.h"
#include "ui/toolkit/layouts.h"

class QStandardItemModel;
class QToolButton;
class ZKTTableView;

// A table of tag rules with two columns, edited in place.
class RuleList : public Group
{
    Q_OBJECT

public:
    enum class Content { TagName, TagNameOrArtwork, Text, Lines, DeletionKind };
    struct Column {
        QString title;
        Content content;
        QString placeholder = {};   // shown in an empty cell
    };
    struct NewRule {
        QString command;   // shown in the menu of the add button if there are several
        TagRule rule;
    };

    RuleList(const char *name, const QString &heading, const QString &emptyMessage, Column first,
             Column second, std::vector<NewRule> newRules);

    const TagRuleList &rules() const { return rules_; }
    void setRules(const TagRuleList &rules);   // doesn't emit changed()
    void commitEdit();

Q_SIGNALS:
    void changed();

private:
    void appendRow(const TagRule &rule);
    void add(const TagRule &rule);
    void updateRules();

    Column columns_[2];
    TagRuleList rules_;
    QStandardItemModel *model_;
    ZKTTableView *table_;
    QToolButton *add_;
};

#pragma once

#include "apps/ripper/state/metadata/fields.h"
#include "ui/toolkit/layouts.h"

class QToolButton;
class ZKTTableView;

// Every field of the selected tracks by name and value, with buttons to add and remove one.
class FieldList : public Group
{
    Q_OBJECT

public:
    FieldList(const ShownDisc &disc, MetadataFields &fields);

    void commitEdit();

private:
    void removeSelected();
    void refresh();

    const ShownDisc &disc_;
    MetadataFields &fields_;
    ZKTTableView *table_;
    QToolButton *add_;
    QToolButton *remove_;
};

#pragma once

#include "apps/ripper/state/metadata/fields.h"
#include "ui/toolkit/layouts.h"

class QToolButton;
class ZKTTableView;

// Lists all fields of the selected tracks with name and value. Buttons add and remove fields.
class FieldList : public Group
{
    Q_OBJECT

public:
    FieldList(const ShownDisc &disc, MetadataFields &fields);

    void commitEdit();
    void setLocked(bool locked);   // while a rip that writes these fields is pending or running

private:
    void removeSelected();
    void refresh();

    const ShownDisc &disc_;
    MetadataFields &fields_;
    bool isLocked_ = false;
    ZKTTableView *table_;
    QToolButton *add_;
    QToolButton *remove_;
};

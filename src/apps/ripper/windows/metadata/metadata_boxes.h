#pragma once

#include "apps/ripper/state/metadata/fields.h"

#include <QWidget>

class QCheckBox;
class QGridLayout;
class QLabel;
class QLineEdit;

// The boxes for the usual fields of the selected tracks, and for those of classical music when the genre asks
// for them.
class MetadataBoxes : public QWidget
{
    Q_OBJECT

public:
    MetadataBoxes(ShownDisc &disc, MetadataFields &fields);

    void setLocked(bool locked);   // locked boxes stay readable
    void commitEdit();             // of the box that is being typed in

private:
    struct Box {
        XStr field;
        QLineEdit *edit;
        QLabel *label;
        bool isEdited = false;   // only typed text is written: a box may show less than the tracks hold
    };

    QWidget *addBox(QGridLayout *grid, int row, int column, const QString &label, const XStr &field,
                    int span = 1);
    QWidget *makeClassicalBoxes();
    void commit(Box &box);
    void refresh();

    ShownDisc &disc_;
    MetadataFields &fields_;
    std::vector<Box> boxes_;
    QCheckBox *compilation_;
    QWidget *classical_;
    bool locked_ = false;
};

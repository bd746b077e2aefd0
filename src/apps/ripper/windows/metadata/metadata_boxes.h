#pragma once

#include "apps/ripper/state/metadata/fields.h"

#include <QWidget>

class QCheckBox;
class QGridLayout;
class QLabel;
class QLineEdit;

// Text boxes for the common fields of the selected tracks. If the genre is classical music or opera, further
// boxes appear.
class MetadataBoxes : public QWidget
{
    Q_OBJECT

public:
    MetadataBoxes(ShownDisc &disc, MetadataFields &fields);

    void setLocked(bool locked);   // disables the boxes, but keeps their normal text colour
    void commitEdit();             // writes the text of the focused box
    bool isEditing() const;        // whether there is such text

private:
    struct Box {
        XStr field;
        QLineEdit *edit;
        QLabel *label;
        // Only edited text is written, since a box may not show all that the tags contain.
        bool isEdited = false;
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

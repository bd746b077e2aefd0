#pragma once

#include "apps/ripper/state/metadata/fields.h"

#include <QWidget>

class AdaptiveGrid;
class QCheckBox;
class QLabel;
class QLineEdit;

// The cover, and text boxes for the common fields of the selected tracks. If the genre is classical music or
// opera, further boxes appear. Where the width would leave room for only a few letters, as with a large font,
// some of the boxes are below the cover; with a larger one on a small screen, the cover is below all boxes.
class MetadataBoxes : public QWidget
{
    Q_OBJECT

public:
    MetadataBoxes(ShownDisc &disc, MetadataFields &fields, QWidget *cover);

    void setLocked(bool locked);   // disables the boxes, but keeps their normal text colour
    void commitEdit();             // writes the text of the focused box

private:
    struct Box {
        XStr field;
        QLineEdit *edit;
        QLabel *label;
        // Only edited text is written, since a box may not show all that the tags contain.
        bool isEdited = false;
        MetadataFields::Edit replacement = {};   // if the text replaced different values of several tracks
    };

    // A cell for the box; its label is in the columns before it.
    struct Place {
        int row, column, span = 1, labelSpan = 1;
    };

    QWidget *addBox(AdaptiveGrid &grid, const QString &label, const XStr &field, const Place &inWide,
                    const Place &inMedium, const Place &inNarrow);
    QWidget *makeClassicalBoxes();
    bool eventFilter(QObject *control, QEvent *event) override;
    void onEdited(Box &box);
    void commit(Box &box);
    void refresh();
    void showCompilation();

    ShownDisc &disc_;
    MetadataFields &fields_;
    std::vector<Box> boxes_;
    QCheckBox *compilation_;
    QWidget *classical_;
    bool locked_ = false;
};

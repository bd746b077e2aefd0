#pragma once

#include "apps/ripper/state/metadata/review_model.h"
#include "ui/toolkit/sheets.h"

class ZKTTableView;

// Shows the metadata of a disc next to that of each provider, so that the user can correct it before ripping.
class CDRipperReviewMeta : public Sheet
{
    Q_OBJECT

public:
    CDRipperReviewMeta(DiscMetadata metadata, std::vector<size_t> tracks, XStr writeTagElements);

    void commitEdit();   // writes what is still being typed
    void applyChanges(DiscMetadata &metadata) const { model_->applyChanges(metadata); }
    void accept() override;

private:
    QLayout *makeCommands();
    void setUpTable();
    void addRowButtons();
    void askAndReplace();

    ReviewModel *model_;
    ZKTTableView *table_;
};

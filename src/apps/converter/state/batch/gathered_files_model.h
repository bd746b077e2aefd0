#pragma once

#include "apps/converter/state/batch/file_list_model.h"

// All files that the batch converter would convert. At first, each of them is checked.
class GatheredFilesModel : public FileListModel
{
public:
    explicit GatheredFilesModel(BatchSession &session)
        : FileListModel(session, true), initialSelection_(session.selection())
    {
    }

    // Only the files that are checked afterwards will be converted, and nothing that is added to their
    // folders later. If these are all files, the selection is as it was when the list was made.
    void setAllCheckStates(const std::function<bool(int row)> &newState) override;

private:
    const BatchSelection initialSelection_;
};

/*
 * Replaces the whole selection with one built from the rows that newState picks; marks set earlier
 * survive only through initialSelection_.
 */
#include "apps/converter/state/batch/gathered_files_model.h"

void GatheredFilesModel::setAllCheckStates(const std::function<bool(int)> &newState)
{
    // Evaluated before the selection is replaced below.
    const XStrList checked = pathsWhere(newState);
    const bool isEveryRow = static_cast<int>(checked.Count()) == rowCount();
    session_.changeSelection([&](BatchSelection &selection) {
        selection = isEveryRow ? initialSelection_ : BatchSelection();
        for (const XStr &file : checked)
            selection.setFileChecked(file, true);
    });
}

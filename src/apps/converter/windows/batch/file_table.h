#pragma once

#include "apps/converter/state/batch/file_list_model.h"
#include "apps/converter/windows/check_list_view.h"

class ZKTTableColumns;

// A table of audio files with the columns that the user chose, sorted by a click on their header.
class FileTable : public CheckListView
{
public:
    FileTable(FileListModel &model, SelectionCommands commands, bool haveFolder, const QString &autosaveName);

    XStrList pathsAt(const QList<int> &rows) const;
    void addEditTagsCommand(QMenu *menu, const XStrList &files);
    void addHeaderCommands(QMenu *menu);   // what the header offers to the mouse, for the keyboard

private:
    FileListModel &model_;
    ZKTTableColumns *const columns_;
};

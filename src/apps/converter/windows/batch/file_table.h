#pragma once

#include "apps/converter/state/batch/file_list_model.h"
#include "apps/converter/windows/check_list_view.h"

class ZKTTableColumns;

// A table of audio files. The user can choose the columns, and sorts by clicking on a header.
class FileTable : public CheckListView
{
public:
    FileTable(FileListModel &model, SelectionCommands commands, bool haveFolder, const QString &autosaveName);

    XStrList pathsAt(const QList<int> &rows) const;
    void addEditTagsCommand(QMenu *menu, const XStrList &files);
    void addHeaderCommands(QMenu *menu);   // the header's commands, for use with the keyboard

private:
    FileListModel &model_;
    ZKTTableColumns *const columns_;
};

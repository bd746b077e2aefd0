#pragma once

#include "apps/converter/state/batch/folder_files_model.h"
#include "apps/converter/state/batch/folder_tree_model.h"
#include "apps/converter/state/batch/gathering.h"
#include "apps/converter/state/conversion/setup.h"
#include "ui/toolkit/panel.h"

class BatchProfileBox;
class FileTable;
class FolderTreeView;
class Label;
class QMenu;
class QToolButton;

// What the user dropped or chose, without packages.
struct BatchLocations {
    BatchLocations(const XStrList &locations);

    XStrList folders, files;
};

// The window of the batch converter. It shows a tree of folders and the files of the selected folder. The
// user checks the folders and files to convert, list or join.
class ZKTBatchConvertDialog : public ZKTPanel
{
    Q_OBJECT

public:
    // Checks the locations. If there are no folders, the user's default profile is loaded instead.
    static void startIn(ZKTPanelHostBase *host, const XStrList &locations = {});
    explicit ZKTBatchConvertDialog(const BatchLocations &start);
    static ZKTBatchConvertDialog *rootOf(const ZKTPanelHostBase *host);   // null in other windows

    BatchSession &session() { return session_; }
    void saveProfile();
    void saveProfileAndThen(QWidget *parent, const std::function<void()> &next);   // may ask first

    QString panelName() const override { return "Batch Converter"; }
    QString panelHelpURL() const override { return "batches"; }
    QString panelSizeClass() const override { return "Batch Converter"; }
    QSize panelMinSize() const override { return {600, 300}; }
    QSize panelPreferredSize() const override { return {1080, 600}; }
    bool panelIsRoot() const override { return true; }
    bool panelAllowsOpenFileMenu() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelBeforeBacktraceFrom(ZKTPanel *) override;
    bool panelShouldClose(const std::function<void()> &close) override;
    void panelWillClose() override;
    void panelWindowDidBecomeKey() override { refreshFolders(); }   // the user may have renamed some
    bool panelCanConfigure() const override { return true; }
    void panelConfigure() override;
    bool panelAcceptsDrop(const XStrList &locations) const override;
    void panelDrop(const XStrList &locations) override;
    void onConversionStarted() { session_.onConversionStarted(); }

    FileChoices fileChoices;   // for a conversion that the user has left to change the selection

private:
    enum class Purpose { List, Convert, Join };

    QWidget *makeToolbar();
    QWidget *makeLists();
    void restoreSorting();
    void showStartingFolder();
    bool showFolder(const XStr &folder);
    void addFileCommands(QMenu *menu, const QList<int> &rows);
    void refreshFilterButton();
    void refreshStatus();

    void refresh();
    void refreshFolders();
    void reset();
    void editFilters();
    void gather(Purpose purpose);
    void onGathered(Purpose purpose, const GatheredFiles &found, const FileEntries &entries);
    void check(const BatchLocations &locations);
    void tellOfMissing(const XStrList &folders, const std::function<void()> &next);
    void uncheckMissing(const XStrList &paths);
    void join(const XStrList &files);

    BatchSession session_;
    FolderTreeModel folders_;
    FolderFilesModel files_;
    BatchProfileBox *profiles_ = nullptr;
    QToolButton *filters_ = nullptr;
    QToolButton *permissionsButton_ = nullptr;
    FolderTreeView *tree_ = nullptr;
    FileTable *table_ = nullptr;
    Label *status_ = nullptr;
};

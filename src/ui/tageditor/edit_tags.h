#pragma once

#include "ui/tageditor/state/context.h"
#include "ui/toolkit/panel.h"

class FWMessageView;
class QAbstractButton;
class QComboBox;
class QMenu;
class QStackedWidget;
class QXPleaseWaitDialog;
class ZKTEditArtworkHandler;
class ZKTTableView;

// The window of the tag editor, which shows the tags and pictures of one or several files.
class ZKTEditTags : public ZKTPanel
{
public:
    // Opens an editor. Folders are searched for audio files, including their subfolders. The editor exists
    // until its window closes.
    static ZKTEditTags *beginWithFiles(const XStrList &filesOrFolders,
                                       std::shared_ptr<ZKTEditTagsDelegate> delegate = {});

    ZKTEditTags(const XStrList &filesOrFolders, std::shared_ptr<ZKTEditTagsDelegate> delegate);
    ~ZKTEditTags() override;

    ZKTEditTagsCtx &context() { return context_; }

    QString panelName() const override;
    QString panelHelpURL() const override { return "tags"; }
    QString panelSizeClass() const override { return "tag-editor"; }
    QSize panelMinSize() const override { return {520, 320}; }
    QSize panelPreferredSize() const override { return {640, 600}; }
    bool panelHasMenuBar() const override { return false; }
    bool panelIsWorking() const override;
    bool panelShouldClose(const std::function<void()> &close) override;
    void panelCancel() override;

private:
    QWidget *makeToolbar();
    QWidget *makeTables();
    QWidget *makeFooter();
    void addShortcuts();
    void onInfoLoaded();
    void refresh();

    void selectTab(bool info);
    void switchFiles(const std::function<void()> &choose);
    int selectedRow() const;
    void addField();
    void editExistingField(const QPersistentModelIndex &added, const QPersistentModelIndex &existing);
    void removeRow(int row);
    void undoEdit();
    void openRow(int row);
    void copyField(int row);
    void pasteIntoField(int row);
    void showContextMenu(const QPoint &position);
    void fillActionsMenu(QMenu *menu);
    void askToClearMeta();
    void askToDeleteAll();
    bool checkNames();
    // Asks if a year seems mistyped, or one title would replace those of the songs. Calls `close` when
    // everything is saved.
    void askAndUpdate(const std::function<void()> &close = {});
    void beginUpdate(const std::function<void()> &close);

    ZKTEditTagsCtx context_;
    QStackedWidget *pages_, *tabs_;
    QWidget *editorPage_, *filePicker_;
    FWMessageView *noFilesPage_;
    QXPleaseWaitDialog *waitPage_, *writePage_;
    ZKTTableView *mainTable_, *infoTable_;
    ZKTEditArtworkHandler *artworkHandler_;
    QComboBox *multiItemPicker_;
    QAbstractButton *tagsTab_, *infoTab_, *add_, *remove_, *actions_, *apply_, *cancel_;
    std::function<void()> closeAfterAnswer_;   // set while the user is asked whether to save
};

#pragma once

#include "apps/converter/state/batch/session.h"
#include "ui/models/background_task.h"
#include "ui/toolkit/panel.h"

#include <QTimer>

class CheckListView;
class QComboBox;
class QTabBar;
class ValueListModel;

// Lets the user choose, for each field, which values the batch converter leaves out. The lists for tag fields
// contain the values of the files in the given folders and their subfolders.
class ZKTBatchConverterFiltersDialog : public ZKTPanel
{
    Q_OBJECT

public:
    ZKTBatchConverterFiltersDialog(BatchSession &session, const XStrList &folders, PanelPtr owner);

    QString panelName() const override { return "Filter"; }
    QString panelHelpURL() const override { return "batches"; }
    QString panelSizeClass() const override { return "Batch Converter"; }
    QSize panelMinSize() const override { return {640, 300}; }
    bool panelSizeToHost() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelCancel() override;

private:
    struct ListPane {
        ValueListModel *values;
        CheckListView *table;
        bool isLoaded = false;
    };

    QWidget *makeListPane(const XStr &field);
    QWidget *makeDatePane();
    void showValues(const XStr &field, const std::map<QString, XStr> &keysByName);
    void loadAudioTypes();
    void loadTagValues(const XStrList &folders);
    void apply();

    const PanelPtr owner_;   // keeps the session alive
    BatchSession &session_;
    QTabBar *tabs_;
    std::map<XStr, ListPane> panes_;
    QComboBox *date_ = nullptr;
    QTimer progress_;
    BackgroundTask scan_;
};

#pragma once

#include "ui/toolkit/sheets.h"

class QCheckBox;
class QStandardItemModel;
class ZKTTableView;

// Edits the table of characters that an application replaces in file names. Accepting stores the table.
class QXOptionsFileName : public Sheet
{
    Q_OBJECT

public:
    // `saved` is called after changes were stored.
    static void runForZKT(QWidget *parent, std::function<void()> saved = {});
    static void runForRipper(QWidget *parent, std::function<void()> saved = {});

    explicit QXOptionsFileName(bool forRipper);
    void accept() override;

private:
    QWidget *makeTableGroup();
    void importReplacement(std::wstring_view pairs);
    std::wstring readReplacement() const;
    bool validate();
    void addPair();

    const wchar_t *pairsName_, *asciiName_;   // in the settings
    QStandardItemModel *model_;
    ZKTTableView *table_;
    QCheckBox *asciiOnly_;
};

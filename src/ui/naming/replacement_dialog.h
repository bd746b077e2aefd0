#pragma once

#include "ui/toolkit/sheets.h"

class QCheckBox;
class QStandardItemModel;
class ZKTTableView;

// Edits an application's table of characters that are replaced in file names. Accepting stores it.
class QXOptionsFileName : public Sheet
{
    Q_OBJECT

public:
    // The callback is for changes that were stored.
    static void runForZKT(QWidget *parent, std::function<void()> saved = {});
    static void runForRipper(QWidget *parent, std::function<void()> saved = {});

    explicit QXOptionsFileName(bool forRipper);
    void accept() override;

private:
    QWidget *makeTableGroup();
    void importReplacement(std::wstring_view pairs);
    std::wstring readReplacement() const;
    void addPair();
    void deletePair();

    const wchar_t *pairsName_, *asciiName_;   // in the settings
    QStandardItemModel *model_;
    ZKTTableView *table_;
    QCheckBox *asciiOnly_;
};

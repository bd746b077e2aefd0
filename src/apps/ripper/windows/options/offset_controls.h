#pragma once

#include "cdrip/drive/drives.h"

#include <QWidget>

class IconLabel;
class QLabel;
class QLineEdit;
class QPushButton;

// Shows the read offset of a drive, and buttons to change it. Changes are stored immediately.
class OffsetControls : public QWidget
{
public:
    explicit OffsetControls(std::optional<CDDADrive> drive);
    void setDrive(const CDDADrive &drive);

private:
    void configureFromDatabase();
    void refresh();

    std::optional<CDDADrive> drive_;
    QLineEdit *offset_;
    QPushButton *set_, *reset_, *configure_;
    IconLabel *icon_;
    QLabel *state_;
};

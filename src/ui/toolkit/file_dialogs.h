#pragma once

#include "core/text/string_list.h"

#include <QStringList>

#include <functional>

class QWidget;

// File dialogs as sheets: the desktop's, except for chooseFolders. Each calls `done` once, with an empty path
// or list when it was cancelled.
struct FileDialogOptions {
    QString title = {};
    XStr start = {};              // a folder, or the file to propose
    QStringList filters = {};     // "Pictures (*.jpg *.png)"
    QString defaultSuffix = {};   // for saving; without its dot
};

void chooseFile(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done);
void chooseFiles(QWidget *parent, const FileDialogOptions &options, std::function<void(XStrList)> done);
void chooseFolder(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done);
// For a folder in which the program will create files.
void chooseOutputFolder(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done);
void chooseFolders(QWidget *parent, const FileDialogOptions &options, std::function<void(XStrList)> done);
void chooseSaveFile(QWidget *parent, const FileDialogOptions &options, std::function<void(XStr)> done);

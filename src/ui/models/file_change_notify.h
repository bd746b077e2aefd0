#pragma once

#include "core/text/string_list.h"
#include "ui/models/background_task.h"

#include <QObject>

// Watches folders, and emits changed() once for all changes within the latency. Every setter restarts the
// watcher.
class ZKTFileChangeNotify : public QObject
{
    Q_OBJECT

public:
    using QObject::QObject;

    void setWatchedFolders(XStrList folders);    // an empty list stops watching
    void setWatchedFolder(const XStr &folder);   // so does an empty path
    const XStrList &watchedFolders() const { return folders_; }
    void setLatency(double seconds);
    void setRecursive(bool recursive);   // whether to watch subfolders too

Q_SIGNALS:
    void changed();

private:
    void restart();

    XStrList folders_;
    double latency_ = 1;
    bool recursive_ = false;
    BackgroundTask watcher_;
};

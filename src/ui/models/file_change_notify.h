#pragma once

#include "core/text/string_list.h"
#include "core/threads/threads.h"

#include <QObject>

// Signals changes in folders: once for all that happen within the latency. Every setter starts watching anew.
class ZKTFileChangeNotify : public QObject
{
    Q_OBJECT

public:
    using QObject::QObject;

    void setWatchedFolders(XStrList folders);    // none: it rests
    void setWatchedFolder(const XStr &folder);   // likewise when empty
    const XStrList &watchedFolders() const { return folders_; }
    void setLatency(double seconds);
    void setRecursive(bool recursive);   // otherwise only a folder's own entries count

Q_SIGNALS:
    void changed();

private:
    void restart();

    XStrList folders_;
    double latency_ = 1;
    bool recursive_ = false;
    KL::thread watcher_{"folder watcher", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};

#include "ui/models/urls.h"

#include "core/files/files.h"
#include "ui/models/text.h"

#include <QMimeData>

XStr locationFromUrl(const QUrl &url)
{
    if (!url.isLocalFile())
        return toX(url.toString(QUrl::FullyEncoded));
    return PathFromOS(QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1()).toStdString());
}

QUrl urlFromLocation(const XStr &location)
{
    if (!location.StartsWith(L"/") && location.Contains(L"://"))
        return QUrl(toQ(location));
    const QByteArray bytes = QByteArray::fromStdString(PathToOS(MakeAbsolutePath(location)));
    return QUrl::fromEncoded("file://" + bytes.toPercentEncoding("/"));
}

XStrList locationsFromUrls(const QList<QUrl> &urls)
{
    XStrList locations;
    for (const QUrl &url : urls)
        if (!url.isEmpty())
            locations.Add(locationFromUrl(url));
    return locations;
}

XStrList locationsFromMimeData(const QMimeData *data)
{
    return data ? locationsFromUrls(data->urls()) : XStrList();
}

// Doesn't resolve the path if it is a symbolic link itself: outputs belong beside the link, not beside its
// target.
static XStr absolutePath(const XStr &path)
{
    const XStr name = GetFileName(path);
    if (name.IsEmpty() || name == L"." || name == L"..")
        return MakeAbsolutePath(path);
    const XStr folder = GetParentFolder(path);
    if (folder.StartsWith(L"/") && !folder.Contains(L"/../") && !folder.Contains(L"/./"))
        return path;
    return AppendPathComponent(MakeAbsolutePath(folder.IsEmpty() ? XStr(L"./") : folder), name);
}

XStr locationFromArgument(const char *argument)
{
    const XStr text = PathFromOS(argument);
    if (!text.Contains(L"://") || FileExists(text))
        return absolutePath(text);
    return text.StartsWith(L"file://", true) ? locationFromUrl(QUrl::fromEncoded(argument)) : text;
}

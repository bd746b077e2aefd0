/*
 * Maps URLs to locations and back through the raw bytes of a path, so that names which are not
 * valid UTF-8 survive. URLs that are not local files stay text in percent-encoded form.
 */
#include "ui/models/urls.h"

#include "core/files/files.h"
#include "core/files/link_path.h"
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
    // A leading slash marks a path, even if "://" occurs later in it.
    if (!location.StartsWith(L"/") && location.Contains(L"://"))
        return QUrl(toQ(location));
    const QByteArray bytes = QByteArray::fromStdString(PathToOS(MakeAbsolutePath(location)));
    // Slashes stay as separators, while "#" and "%" in names are encoded; they would otherwise
    // start a fragment or an escape.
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

XStr locationFromArgument(const char *argument)
{
    const XStr text = PathFromOS(argument);
    // An existing file wins over the reading as a URL.
    if (!text.Contains(L"://") || FileExists(text))
        return MakeAbsoluteLinkPath(text);   // outputs belong beside a link, not beside its target
    return text.StartsWith(L"file://", true) ? locationFromUrl(QUrl::fromEncoded(argument)) : text;
}

/*
 * Finds the guide in the resource folders and opens it in the browser, by way of a small redirect
 * page if a section is wanted. A missing guide is reported before anything is opened, a browser
 * that fails to start in the callback of openDocument.
 */
#include "ui/toolkit/help.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/process/executable.h"
#include "ui/models/desktop_services.h"
#include "ui/models/text.h"
#include "ui/models/urls.h"
#include "ui/toolkit/sheets.h"

#include <QCoreApplication>
#include <QWidget>

// The first folder that has a guide wins; the result is empty if none has.
static XStr findUserGuide()
{
    for (const XStr &folder : GetResourceFolders())
        if (const XStr path = AppendPathComponent(folder, L"guide.html"); FileExists(path))
            return path;
    return {};
}

// Writes a page that redirects to the section, since desktops remove the fragment from a file URL before they
// open the browser.
static XStr writeRedirectPage(const XStr &guide, const QString &section)
{
    const QByteArray page =
        "<!DOCTYPE html><meta http-equiv=\"refresh\" content=\"0; url=" + urlFromLocation(guide).toEncoded() +
        '#' + section.toLatin1() + "\">\n";
    const XStr path = GetAppFolderPath(L"OpenGuide.html");
    // If the page can't be written, the guide still opens, though at its start.
    return XFile::WriteFileAtomic(path, page.constData(), static_cast<size_t>(page.size())) ? path : guide;
}

void showUserGuide(QWidget *parent, const QString &section)
{
    const XStr guide = findUserGuide();
    if (guide.IsEmpty())
        return tell(parent, "The user guide is not installed.");
    // Without a parent, the application serves as the context object. The message names the guide,
    // not the redirect page, so that the user can open it by hand.
    openDocument(section.isEmpty() ? guide : writeRedirectPage(guide, section),
                 parent ? static_cast<QObject *>(parent) : qApp, [=](bool opened) {
                     if (!opened)
                         tell(parent, "No browser could be started for the user guide.", toQ(guide));
                 });
}

/*
 * Finds the separate CD ripper program and starts it. The path from findRipper goes into
 * startRipper, which asks the program for its version before the launch, and returns each failure
 * as a text for the user.
 */
#include "apps/converter/state/ripper_program.h"

#include "core/application.h"
#include "core/files/files.h"
#include "core/process/helper_program.h"
#include "ui/models/text.h"

#include <QProcess>

// Returns an empty text if the program prints no version.
static XStr versionOf(const XStr &program)
{
    HelperProgram query;
    if (!query.Start({program.c_str(), L"--print-version"}, {.CatchOutput = true}) || !query.Finish(10'000))
        return {};
    const XMem output = query.TakeOutput();
    return toX(QString::fromUtf8(QByteArrayView(output)).trimmed());
}

XStr findRipper()
{
    const XStr path = FindHelperProgram(L"vellumsong-ripper");
    return FileExists(path) ? path : XStr();
}

XStr startRipper(const XStr &path, const XStrList &arguments)
{
    // The blank line matters: openRipper shows the text before it as the headline, and the rest as
    // details.
    if (path.IsEmpty())
        return L"Vellumsong CD Ripper not installed.\n\nPlease install Vellumsong again, with both of its "
               L"applications.";
    // An empty version, from a query that failed or printed nothing, doesn't prevent the start.
    if (const XStr version = versionOf(path); !version.IsEmpty() && version != GetAppVersion())
        return XStr::Printf(
            L"Installed Vellumsong version:\n%s\n\nInstalled CD Ripper version:\n%s\n\nPlease "
            L"update Vellumsong CD Ripper in order to use it.",
            GetAppVersion(), version);
    QProcess ripper;
    ripper.setProgram(toQ(path));
    ripper.setArguments(toQ(arguments));
    if (!ripper.startDetached())
        return L"Vellumsong CD Ripper could not be started.\n\n" + toX(ripper.errorString());
    return {};
}

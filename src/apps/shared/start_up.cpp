#include "apps/shared/start_up.h"

#include "apps/shared/selftest/tag_dump.h"
#include "apps/shared/selftest/tagging_test.h"
#include "core/application.h"
#include "core/self_test.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "engine/worker/job.h"

#include <cstring>

int RunWithoutWindow(int argc, char **argv, const ApplicationIdentity &identity)
{
    SetAppName(identity.DisplayName);
    HandleVersionQueryArgs(argc, argv);
    SetAppFolder(identity.Folder, true);
    // A worker inherits the settings of the window process that started it.
    XRegistry::SetFileLocation(GetAppFolderPath(L"XRegistry"), false);
    XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());

    for (int i = 1; i < argc; ++i) {
        const auto argument = [&](int number) {
            return i + number < argc ? PathFromOS(argv[i + number]) : XStr();
        };
        if (!strcmp(argv[i], "-coreconverter"))
            return CoreConverterMain(argc, argv);
        if (!strcmp(argv[i], "--selftest"))
            return RunSelfTest({}, identity.HasTestVectors);
        if (!strcmp(argv[i], "--selftest-specific") && i + 1 < argc)
            return RunSelfTest({}, identity.HasTestVectors, XStr::FromUTF8(argv[i + 1]));
        if (!strcmp(argv[i], "-read-tags"))
            return ReadTagsCommand(argument(1), argument(2));
        if (!strcmp(argv[i], "-test-tags"))
            return TestTagsCommand(argument(1), argument(2));
        if (!strcmp(argv[i], "-test-tagging"))
            return QXTaggingTestMain(argument(1));
    }
    fprintf(stderr,
            "%s has no windows yet. Convert a file with -coreconverter -infile=… -outfile=… -convert_to=…\n",
            argv[0]);
    return 1;
}

#include "platform/volumes.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>

#include <pwd.h>
#include <unistd.h>

static std::string UserName()
{
    char buffer[4096];
    passwd entry, *found = nullptr;
    return getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found) == 0 && found ? found->pw_name : "";
}

bool IsMountParent(std::string_view folder)
{
    while (folder.size() > 1 && folder.ends_with('/'))
        folder.remove_suffix(1);
    const std::string user = UserName();
    const char *const runtime = getenv("XDG_RUNTIME_DIR");
    const std::array<std::string, 5> parents = {"/mnt", "/media", "/media/" + user, "/run/media/" + user,
                                                std::string(runtime ? runtime : "") + "/gvfs"};
    return std::ranges::find(parents, folder) != parents.end();
}

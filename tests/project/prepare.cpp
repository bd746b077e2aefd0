#include "support/folders.h"
#include "support/scratch_folder.h"

TEST(Prepare, InstallsMissingPackagesAndThoseOfTheTestsOnlyForAll)
{
    const ScratchFolder folder;
    // The fake sudo just runs its arguments, and the fake apt-get appends them to the file "asked"
    // instead of installing anything.
    folder.Run("mkdir scripts tests bin && cp " SOURCE_FOLDER "/scripts/prepare scripts && "
               "printf '# The build\\nbash\\nno-such-package\\n' > packages.txt && "
               "printf 'bash\\nno-such-witness\\n' > tests/packages.txt && "
               "for program in cmake ninja; do ln -s /bin/true bin/$program; done && "
               "printf '#!/bin/sh\\nexec \"$@\"\\n' > bin/sudo && "
               "printf '#!/bin/sh\\necho \"$@\" >> asked\\n' > bin/apt-get && chmod +x bin/*");
    EXPECT_EQ(folder.Run("PATH=$PWD/bin:$PATH scripts/prepare build programs"),
              "Installing packages: no-such-package\nBuilding (the first time takes some minutes) …\n");
    EXPECT_EQ(folder.Run("cat asked"), "update -q\ninstall --no-install-recommends no-such-package -y -q\n");
    // The file still has the lines of the first run, so only its last line is compared.
    folder.Run("PATH=$PWD/bin:$PATH scripts/prepare build all");
    EXPECT_EQ(folder.Run("tail -n 1 asked"),
              "install --no-install-recommends no-such-package no-such-witness -y -q\n");
}

#include "support/settings_folder.h"

#include <gmock/gmock.h>

// One test, since two installations at once would share the build folder's manifest.
TEST(Installation, WorksAfterMovingAndHasValidDesktopEntries)
{
    const SettingsFolder folder;
    folder.Run("cmake --install '" BUILD_FOLDER "' --prefix installed && mv installed 'some where'");

    // AAC is written by a helper program, which a resource describes, and read by a module.
    folder.Run("sox -n -r 44100 -c 2 -b 16 tone.wav synth 1 sine 440 gain -6");
    folder.Run("'some where/bin/vellumsong-ripper' -coreconverter -infile=tone.wav -outfile=tone.m4a "
               "'-convert_to=m4a FDK (AAC)'");
    folder.Run("'some where/bin/vellumsong-converter' -coreconverter -infile=tone.m4a -outfile=back.flac "
               "-convert_to=FLAC");
    EXPECT_EQ(folder.Run("metaflac --show-total-samples back.flac"), "44100\n");

    EXPECT_EQ(folder.Run("desktop-file-validate 'some where'/share/applications/*"), "");
    folder.Run("appstreamcli validate --no-net 'some where'/share/metainfo/*");

    // Every icon that an entry names is there, and is a picture.
    folder.Run("cd 'some where/share' && for icon in $(sed -n 's/^Icon=//p' applications/*); do "
               "grep -q '<path' icons/hicolor/scalable/apps/$icon.svg || exit 1; done");

    // "Open With" offers the converter, but a double click opens the player, whatever the programs are
    // called.
    folder.Run("cd 'some where/share' && cp /usr/share/mime/packages/freedesktop.org.xml mime/packages && "
               "printf '[Desktop Entry]\\nType=Application\\nName=Player\\nExec=true %%f\\n"
               "MimeType=audio/flac;audio/x-wav;audio/mp4;application/ogg;inode/directory;\\n' "
               "> applications/z-player.desktop && update-mime-database mime && "
               "update-desktop-database applications");
    for (const char *type :
         {"audio/flac", "audio/x-wav", "audio/mp4", "audio/x-vorbis+ogg", "inode/directory"}) {
        const std::string programs = folder.Run(
            "XDG_DATA_DIRS=\"$PWD/some where/share\" PATH=\"$PWD/some where/bin:$PATH\" gio mime " +
            std::string(type));
        EXPECT_THAT(programs, testing::HasSubstr(": z-player.desktop\n"));
        EXPECT_THAT(programs, testing::HasSubstr("\tvellumsong-converter.desktop\n"));
        EXPECT_THAT(programs, testing::HasSubstr("\tvellumsong-edit-tags.desktop\n"));
    }
}

#pragma once

#include "core/application.h"
#include "core/files/paths.h"
#include "support/lookup_server.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"

// A folder of music files. Other programs write the first tags, and check those that the editor wrote.
// Internet access is off.
class MusicFolder : public testing::Test
{
protected:
    MusicFolder()
    {
        SetAppFolder(L"Vellumsong", true);
        files.Write("old.png", MakePicture(600, 600, 40));
        files.Write("new.png", MakePicture(64, 48, 200));
    }
    void TearDown() override { closeAllWindows(); }

    XStr path(const std::string &name) const { return PathFromOS(files / name); }

    // The title is the file name.
    void makeFlac(const std::string &name, const std::string &options = "--picture=old.png") const
    {
        files.Run("mkdir -p $(dirname " + name +
                  ") && sox -n -r 8000 -b 16 -t wav - synth 0.1 sine 440 2>/dev/null" +
                  " | flac --totally-silent --ignore-chunk-sizes -o " + name + " -T TITLE=$(basename " +
                  name + ") -T ALBUM=Old -T 'ARTIST=A; B' -T DATE=2019-03-04 " + options + " -");
    }

    std::string comments(const std::string &name, const std::string &field) const
    {
        return files.Run("metaflac --show-tag=" + field + " " + name + " | sed 's/^[A-Za-z]*=//'");
    }

    // Returns "type:width" of each picture.
    std::string pictures(const std::string &name) const
    {
        return files.Run(
            "/usr/bin/python3 -c \"import mutagen, struct; print(*['%d:%d' % (p.type, struct.unpack("
            "'>I', p.data[16:20])[0]) for p in mutagen.File('" +
            name + "').pictures], end='')\"");
    }

    const SettingsFolder files;
    LookupServer server;
};

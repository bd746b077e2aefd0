#pragma once

#include "core/application.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"

#include <gmock/gmock.h>

// Gives each test an empty home folder, as if the user started the converter for the first time.
class EmptyHomeTest : public testing::Test
{
protected:
    EmptyHomeTest()
    {
        SetAppName(L"Vellumsong Music Converter");
        SetAppFolder(L"Vellumsong", true);
        home.Run("mkdir Music tmp");
    }
    ~EmptyHomeTest() override { closeAllWindows(); }

    XStr at(const std::string &name) const { return PathFromOS(home / name); }
    // Makes a short FLAC file, and the folders that contain it. Tags are given as "TITLE=Song GENRE=Folk".
    XStr makeSong(const std::string &name, const std::string &tags = "") const
    {
        std::filesystem::create_directories(std::filesystem::path(home / name).parent_path());
        home.Run(
            "test -e tmp/song.wav || sox -n -r 44100 -b 16 -c 2 tmp/song.wav synth 0.5 pinknoise gain -9; "
            "flac -s -f -o '" +
            name + "' $(for t in " + tags + "; do echo -T $t; done) tmp/song.wav");
        return at(name);
    }
    std::string filesIn(const std::string &folder) const
    {
        return home.Run("mkdir -p " + folder + " && cd " + folder +
                        " && find . -type f | cut -c3- | LC_ALL=C sort");
    }

    const SettingsFolder home;

private:
    const EnvironmentChange home_{"HOME", (home / "").c_str()};
    const EnvironmentChange user_{"USER", "robin"};
    const EnvironmentChange configuration_{"XDG_CONFIG_HOME", nullptr};
    const EnvironmentChange temporary_{"TMPDIR", (home / "tmp").c_str()};
};

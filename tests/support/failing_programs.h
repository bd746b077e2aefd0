#pragma once

#include "support/worker_folder.h"

#include <gmock/gmock.h>

#include <chrono>

// Tests encoders that run an external program. If the program fails in any way, the conversion must fail with
// a message, keep the existing output file, and leave no incomplete file.
inline void ExpectProgramFailuresAreReported(const std::string &encoder, const std::string &program)
{
    const auto writePart = [](const std::string &then) {
        return "for output; do :; done; head -c 1000000 | head -c 50000 > \"$output\"; " + then;
    };
    const std::pair<std::string, std::string> cases[] = {
        {writePart("kill -9 $$"), "'" + program + "' was ended by signal 9"},
        {writePart("cat > /dev/null; echo broken >&2; exit 3"),
         "'" + program + "' ended with status 3; broken"},
        {writePart("exit 0"), "  ["},   // ends before it has read all input
        {"cat > /dev/null", "  ["},
    };
    WorkerFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 20 pinknoise; mkdir bin settings; echo old > old; ls "
               "> files");
    const auto install = [&](const std::string &script) {
        folder.Run("printf '#!/bin/sh\\n%s\\n' '" + script + "' > bin/" + program + "; chmod +x bin/" +
                   program);
    };
    const std::string convert = "PATH=$PWD/bin:$PATH " + folder.Command("in.wav", encoder, "", "old");
    for (const auto &[script, message] : cases) {
        install(script);
        EXPECT_THAT(folder.Run(convert + " || printf failed"),
                    testing::AllOf(testing::HasSubstr(message), testing::EndsWith("failed")))
            << script;
    }

    // The worker must end even if the program hangs.
    install("exec sleep 1000");
    const auto start = std::chrono::steady_clock::now();
    folder.Run(convert + " & sleep 0.5; kill $!; ! wait $!");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
    EXPECT_EQ(folder.Run("cat old; ls | diff files - || true"), "old\n");
}

#pragma once

#include "core/memory.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// A temporary folder in which other programs create and check the files of a test.
class ScratchFolder
{
public:
    explicit ScratchFolder(const std::filesystem::path &parent = std::filesystem::temp_directory_path())
    {
        std::string name = (parent / "vellumsong-test-XXXXXX").string();
        path_ = mkdtemp(name.data());
        setenv("SOX_OPTS", "-R", true);   // makes sox generate the same noise in every run
    }
    ~ScratchFolder() { std::filesystem::remove_all(path_); }
    ScratchFolder(const ScratchFolder &) = delete;
    ScratchFolder &operator=(const ScratchFolder &) = delete;

    std::string operator/(const std::string &name) const { return (path_ / name).string(); }

    // Runs a shell command in the folder and returns its output, including error messages.
    std::string Run(const std::string &command) const
    {
        const std::string line = "cd '" + path_.string() + "' && { " + command + "\n} 2>&1 </dev/null";
        FILE *const pipe = popen(line.c_str(), "r");
        std::string output;
        for (int c; (c = std::fgetc(pipe)) != EOF;)
            output += static_cast<char>(c);
        EXPECT_EQ(pclose(pipe), 0) << command << "\n" << output;
        return output;
    }

    XMem Read(const std::string &name) const
    {
        std::ifstream file(path_ / name, std::ios::binary);
        EXPECT_TRUE(file) << name;
        return XMem(std::istreambuf_iterator<char>(file), {});
    }

    void Write(const std::string &name, const XMem &bytes) const
    {
        std::ofstream file(path_ / name, std::ios::binary);
        file.write(reinterpret_cast<const char *>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
        EXPECT_TRUE(file.flush()) << name;
    }

private:
    std::filesystem::path path_;
};

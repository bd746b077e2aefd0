/*
 * Runs shell commands as tag scripts and checks the list file that they get, the tags that come
 * back and the error report. The fixture provides a tag with awkward texts, a temporary folder and
 * a report file. Run hands a copy of the tag to RunTagScript, so tags_ stays the reference for
 * what must be unchanged.
 */
#include "tagging/tag_script.h"

#include "core/files/files.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <unistd.h>

namespace
{

class TagScript : public testing::Test
{
protected:
    TagScript()
    {
        folder_.Run("mkdir 'my files'");
        // The blank in this path shows whether the list's path survives the shell both with and
        // without quotes around %idtagstxt%.
        setenv("TMPDIR", (folder_ / "my files").c_str(), 1);
        tags_.Add(L"a=b", L"first\rsecond");
        tags_.Add(L"Lyrics", L"one = 1\r\ntwo \u00E9\n");
        tags_.AddData(L"_albumart_1_Media", {0, 1, 2, 255});
        tags_.Add(L"Empty", L"");
        // O_APPEND matters because Report truncates the file while this descriptor stays open: the
        // next message then starts at offset 0 instead of the old position.
        report_.hFileError =
            open((folder_ / "report").c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    }
    ~TagScript() override
    {
        close(report_.hFileError);
        unsetenv("TMPDIR");
    }

    // Writes a script and returns its path.
    XStr Program(const std::string &text, const char *name = "fix tags.sh") const
    {
        const std::string script = "#!/bin/sh\n" + text + "\n";
        folder_.Write(name, XMem(script.begin(), script.end()));
        folder_.Run("chmod +x '" + std::string(name) + "'");
        return PathFromOS(folder_ / name);
    }
    NTag Run(const XStr &command)
    {
        NTag tags = tags_;
        succeeded_ = RunTagScript(tags, command, report_);
        return tags;
    }
    // Empties the file after reading it, so each call returns only the messages since the last
    // one.
    std::string Report() const { return folder_.Run("cat report; : >report"); }

    ScratchFolder folder_;
    NTag tags_;
    STNStdReport report_;
    bool succeeded_ = false;
};

}   // namespace

TEST_F(TagScript, KeepsUnchangedFields)
{
    const XStr program = Program("cp \"$1\" '" + folder_ / "seen" + "'");
    EXPECT_EQ(Run(L"\"" + program + L"\" %idtagstxt%").Tags, tags_.Tags);
    const std::string list = folder_.Run("head -c 2 seen | od -An -tx1; iconv -f UTF-16 -t UTF-8 seen");
    EXPECT_THAT(list, testing::StartsWith(" ff fe\na{_EQ_}b=first{_MUL_}second\r\n"
                                          "Lyrics=one = 1{_MUL_}{_LF_}two \u00E9{_LF_}\r\n"
                                          "_albumart_1_Media=/"));
    EXPECT_THAT(list, testing::EndsWith("/2.bin\r\nEmpty=\r\n"));
    EXPECT_EQ(Report(), "");
}

TEST_F(TagScript, ChangesTags)
{
    // The list is UTF-16, so each dot in the pattern matches the zero byte after a letter. It is
    // $2 here because -x comes first.
    const XStr program =
        Program("sed -i 's/f.i.r.s.t./T\\x00h\\x00e\\x00 \\x001\\x00/' \"$2\"; echo noise >&2", "tags.sh");
    EXPECT_EQ(Run(program + L" -x %idtagstxt%").GetValue(L"a=b"), L"The 1\rsecond");
    // If the script empties the list, all tags are removed.
    EXPECT_TRUE(Run(Program("printf '\\377\\376' >\"$1\"", "tags.sh") + L" \"%idtagstxt%\"").Tags.empty());
    EXPECT_EQ(Report(), "");
}

TEST_F(TagScript, MayBeAnyShellCommand)
{
    // Both commands append to the same list. The names a and A are one field, so the values join
    // to 3 and 4 and the tag grows by one element.
    const NTag tags = Run(L"printf 'a\\0=\\0003\\0\\r\\0\\n\\0' >> %idtagstxt%; printf 'A\\0=\\0004\\0' "
                          L"| cat >> \"%idtagstxt%\"");
    EXPECT_EQ(tags.GetValue(L"a"), L"3\r4");
    EXPECT_EQ(tags.Tags.size(), tags_.Tags.size() + 1);
    EXPECT_EQ(Report(), "");
}

TEST_F(TagScript, KeepsTheTagsWhenItFails)
{
    // An empty list is valid only with its byte order mark, so a file of 0 bytes counts as a
    // failure, as do 8-bit text, a missing list or picture file, a nonzero exit status and a
    // signal.
    for (const char *text :
         {"printf '\\377\\376' >\"$1\"; exit 3", "rm \"$1\"", "rm \"${1%/*}\"/*.bin", ": >\"$1\"",
          "echo Title=8 bit >\"$1\"", "printf '\\377\\376' >\"$1\"; kill -9 $$"}) {
        EXPECT_EQ(Run(Program(text, "tags.sh") + L" %idtagstxt%").Tags, tags_.Tags) << text;
        EXPECT_FALSE(succeeded_) << text;
        EXPECT_THAT(Report(), testing::HasSubstr("The tag script failed: ")) << text;
    }
    EXPECT_EQ(Run(L"/no/such/program %idtagstxt%").Tags, tags_.Tags);
    EXPECT_THAT(Report(), testing::HasSubstr("/no/such/program"));
}

TEST_F(TagScript, RunsAProgramWhosePathHasBlanks)
{
    // The path contains a blank and isn't quoted, yet it must run as one program.
    EXPECT_EQ(Run(Program(": >'" + folder_ / "ran" + "'")).Tags, tags_.Tags);
    EXPECT_TRUE(FileExists(PathFromOS(folder_ / "ran")));
}

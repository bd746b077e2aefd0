/*
 * Lets an external command edit the tags by way of a temporary folder. The tags are written as a
 * text list with binary data in files beside it, the command runs to its end, and the list is read
 * back as a new set of tags. A field that the command takes out of the list is therefore deleted.
 * Failures on the way are thrown and caught in RunTagScript, which replaces the tags only after
 * the whole list was read.
 */
#include "tagging/tag_script.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/read_errors.h"
#include "core/process/helper_program.h"

#include <stdexcept>

namespace
{

// Characters that would end a line or a name are escaped.
constexpr const wchar_t *Escapes[][2] = {{L"\r", L"{_MUL_}"}, {L"\n", L"{_LF_}"}};
// A name also needs its "=" escaped, because the first one in a line ends the name. A value may
// contain it as it is.
constexpr const wchar_t *NameEscapes[][2] = {{L"\r", L"{_MUL_}"}, {L"\n", L"{_LF_}"}, {L"=", L"{_EQ_}"}};

template <class Pairs>
XStr Escaped(XStr text, const Pairs &escapes)
{
    for (const auto &[character, escape] : escapes)
        text.Replace(character, escape);
    return text;
}

template <class Pairs>
XStr Unescaped(XStr text, const Pairs &escapes)
{
    for (const auto &[character, escape] : escapes)
        text.Replace(escape, character);
    return text;
}

[[noreturn]] void Fail(const XStr &message)
{
    throw std::runtime_error(message.ToUTF8());
}

// Stores tags in files that any program can read and change.
class TagFolder
{
public:
    const XStr &ListPath() const { return list_; }
    void Write(const NTag &tags) const;
    NTag Read(const NTag &old) const;

private:
    // Must be declared before the path of the list, which is made from it.
    XTempFolder folder_{"vlm"};
    XStr list_ = folder_ + L"idtags.txt";
};

void TagFolder::Write(const NTag &tags) const
{
    XFile list;
    bool written = list.Create(list_) && list.WriteUTF16BOM();
    for (size_t i = 0; written && i < tags.Tags.size(); ++i) {
        const STInternalTag &element = tags.Tags[i];
        XStr value = Escaped(element.Value, Escapes);
        if (!element.Data.empty()) {
            // The line gets the path of the file instead of a text. The index keeps the files
            // apart.
            value = XStr::Printf(L"%s%d.bin", folder_, i);
            written = XFile::WriteTemporaryFile(value, element.Data.data(), element.Data.size());
        }
        written = written && list.WriteLineUTF16(Escaped(element.Name, NameEscapes) + L"=" + value, true);
    }
    if (!written || !list.Close())
        Fail(L"The list of tags can't be written: " + GetLastErrorText());
}

// Some programs write no byte order mark. The first letter of a name is almost always ASCII.
bool IsUTF16(XFile &file)
{
    char letter[2];
    // In little-endian UTF-16, "T" is the bytes 54 00, whereas in UTF-8 the next letter follows at
    // once.
    return file.HasUTF16BOM() || (file.ReadAt(0, letter, sizeof letter) && letter[0] > 0 && letter[1] == 0);
}

// The list doesn't say whether a "\r" separates values. The old tags do.
void AddText(NTag &tags, STInternalTag text, const NTag &old)
{
    // A field that the command added has no old element, and its flag is then false.
    const STInternalTag *const before = old.Find(text.Name);
    text.HasSeveralValues = before && before->HasSeveralValues;
    const XStrList values = ValuesOf(text);
    if (values.Count() < 2)
        return tags.AddValue(text.Name, text.Value);
    for (const XStr &value : values)
        tags.AddValue(text.Name, value);
}

NTag TagFolder::Read(const NTag &old) const
{
    XFile list;
    if (!list.OpenRead(list_) || !IsUTF16(list))
        Fail(L"It left no list of tags in UTF-16");
    NTag tags;
    const ReadErrorWatch watch;
    for (XStr line; list.ReadLine(line, true, false);) {
        // "a{_EQ_}b=c=d" is the field "a=b" with the value "c=d". A line without "=" is a name
        // with an empty value.
        const int64_t equals = line.FindChar(L'=');
        XStr name = Unescaped(equals ? line.Left(equals - 1) : line, NameEscapes);
        const XStr value = equals ? line.Mid(equals + 1) : XStr();
        if (name.IsEmpty())
            continue;
        // Write puts paths into the list without escapes, so this check needs the value before it
        // is unescaped.
        if (!value.StartsWith(folder_, true)) {
            AddText(tags, {std::move(name), Unescaped(value, Escapes), {}}, old);
            continue;
        }
        XMem bytes;
        // One file that can't be loaded fails the whole run, so that a picture doesn't vanish
        // unnoticed.
        if (!XFile::LoadExistingFile(value, bytes))
            Fail(FormatOpenFileError(value));
        tags.AddData(std::move(name), std::move(bytes));
    }
    // The loop also ends when reading fails. Half a list would otherwise pass as complete and
    // delete the remaining fields.
    if (watch.SawError())
        Fail(FormatOpenFileError(list_));
    return tags;
}

// The command is run by the shell, unless the whole text is the path of a program, which may contain blanks.
XStrList MakeArguments(XStr command, const XStr &listPath)
{
    // The shell would split such a path at its blanks. The program is started directly, without
    // the path of the list.
    if (FileExists(command))
        return {command.c_str()};
    // The marker with quotes goes first. The shorter one would match inside them, and the quoted
    // path would end up within a second pair.
    for (const wchar_t *marker : {L"\"%idtagstxt%\"", L"%idtagstxt%"})
        command.Replace(marker, QuoteArgument(listPath));
    return {L"/bin/sh", L"-c", command.c_str()};
}

}   // namespace

bool RunTagScript(NTag &tags, const XStr &command, const STNStdReport &report)
try {
    if (command.IsEmpty())
        return true;
    const TagFolder folder;
    folder.Write(tags);
    HelperProgram program;
    if (!program.Start(MakeArguments(command, folder.ListPath())) || !program.Finish())
        Fail(program.GetFailureText());
    tags = folder.Read(tags);
    return true;
} catch (const std::runtime_error &error) {
    StdReportError(L"The tag script failed: " + XStr::FromUTF8(error.what()), report, "RunTagScript");
    return false;
}

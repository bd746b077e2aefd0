#include "conversion/unique_names.h"

#include "conversion/path_table.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "core/text/letter_case.h"
#include "core/threads/abort.h"

#include <algorithm>
#include <array>

namespace
{

// What identifies a song in different formats.
struct Song {
    explicit Song(const QXMediaFileInfo &info) : LengthMs(info.lengthMS())
    {
        constexpr const wchar_t *textFields[] = {L"album", L"title", L"artist"};
        for (size_t i = 0; i < Texts.size(); ++i)
            Texts[i] = FoldCase(info.IDTags.GetValue(textFields[i]));
        Numbers = {info.IDTags.GetValue(L"track").ToInt64(), info.IDTags.GetValue(L"disc").ToInt64()};
    }

    // Fields that one of the files lacks are not compared. Without an album, the lengths must be equal, too.
    bool Equals(const Song &other) const
    {
        constexpr int64_t toleranceMs = 500;   // some formats add silence
        for (size_t i = 0; i < Texts.size(); ++i)
            if (!Texts[i].IsEmpty() && !other.Texts[i].IsEmpty() && Texts[i] != other.Texts[i])
                return false;
        for (size_t i = 0; i < Numbers.size(); ++i)
            if (Numbers[i] && other.Numbers[i] && Numbers[i] != other.Numbers[i])
                return false;
        return (!Texts[0].IsEmpty() && !other.Texts[0].IsEmpty()) ||
               (LengthMs > 0 && std::abs(LengthMs - other.LengthMs) <= toleranceMs);
    }

    std::array<XStr, 3> Texts;
    std::array<int64_t, 2> Numbers;
    int64_t LengthMs;
};

// Chooses the numbers of outputs that have the same name.
class OutputNumbers
{
public:
    // The names of all other outputs are in the table.
    OutputNumbers(const XStr &name, size_t outputs, PathTable &names) : names_(names)
    {
        for (int number = 1;; ++number) {
            const XStr path = MakeNumberedPath(name, number);
            if (!FileExists(path) && number > static_cast<int>(outputs))
                break;
            if (FileExists(path) && (number == 1 || names.Add(path)))
                existing_.push_back({number, Song(QXMediaFileInfo::readLiteInfoFromFile(path))});
        }
    }

    bool hasExistingFiles() const { return !existing_.empty(); }
    // Returns the number of the file that was made from this source before, or 0. Equal sources get different
    // files as long as there are some.
    int FindEarlier(const Song &source)
    {
        ExistingFile *match = nullptr;
        for (ExistingFile &file : existing_)
            if ((!match || (match->IsAssigned && !file.IsAssigned)) && file.Contents.Equals(source))
                match = &file;
        if (!match)
            return 0;
        match->IsAssigned = true;
        return match->Number;
    }
    XStr TakeNext(const XStr &name)
    {
        for (;;) {
            const XStr path = MakeNumberedPath(name, ++last_);
            const auto file = std::ranges::find(existing_, last_, &ExistingFile::Number);
            if (file != existing_.end() ? !file->IsAssigned : last_ == 1 || names_.Add(path))
                return path;
        }
    }

private:
    struct ExistingFile {
        int Number;
        Song Contents;
        bool IsAssigned = false;
    };
    PathTable &names_;
    std::vector<ExistingFile> existing_;
    int last_ = 0;
};

void NumberOutputs(const std::vector<ZKTCheckFileNamesEntry *> &outputs,
                   const std::vector<SourceToConvert> &sources, PathTable &names)
{
    OutputNumbers numbers(outputs[0]->destination, outputs.size(), names);
    std::vector<ZKTCheckFileNamesEntry *> newOutputs;
    for (ZKTCheckFileNamesEntry *const output : outputs) {
        KL::checkAbort();
        const int number =
            numbers.hasExistingFiles() ? numbers.FindEarlier(Song(*sources[output->userData].readInfo())) : 0;
        if (number)
            output->destination = MakeNumberedPath(output->destination, number);
        else
            newOutputs.push_back(output);
    }
    for (ZKTCheckFileNamesEntry *const output : newOutputs)
        output->destination = numbers.TakeNext(output->destination);
}

}   // namespace

void MakeNamesUnique(std::vector<ZKTCheckFileNamesEntry> &entries,
                     const std::vector<SourceToConvert> &sources, FileNumbers &numbers)
{
    PathTable names(numbers);
    std::vector<std::vector<ZKTCheckFileNamesEntry *>> outputsByName;
    for (ZKTCheckFileNamesEntry &entry : entries) {
        // An output that replaces its own source needs no new name.
        if (entry.destination.IsEmpty() || entry.replacesSource(numbers))
            continue;
        if (names.Add(entry.destination, outputsByName.size()))
            outputsByName.emplace_back();
        outputsByName[*names.Find(entry.destination)].push_back(&entry);
    }
    for (const std::vector<ZKTCheckFileNamesEntry *> &outputs : outputsByName)
        if (outputs.size() > 1)
            NumberOutputs(outputs, sources, names);
}

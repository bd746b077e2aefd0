#include "tags/mp4/file_edit.h"

#include "core/files/files.h"

#include <algorithm>
#include <ranges>

namespace lib4pm
{

static void Check(bool success)
{
    if (!success)
        throw exception("I/O error: " + GetLastErrorText().ToUTF8());
}

FileEdit::FileEdit(XFile &file) : file_(file), size_(xfile_reader(file).size()) {}

FileEdit::~FileEdit()
{
    if (committed_)
        return;
    // The edit has failed already; restoring goes as far as the disk lets it.
    for (const Overwritten &piece : overwritten_ | std::views::reverse)
        (void)file_.WriteAt(static_cast<int64_t>(piece.Offset), piece.Bytes.data(), piece.Bytes.size());
    (void)file_.SetSize(static_cast<int64_t>(size_));
    (void)file_.Sync();
}

void FileEdit::Write(uint64_t offset, ByteView bytes)
{
    constexpr size_t PieceSize = 4096;
    Check(file_.Reserve(static_cast<int64_t>(offset + bytes.size()), static_cast<int64_t>(offset)));
    const uint64_t present = std::clamp<uint64_t>(size_, offset, offset + bytes.size()) - offset;
    Overwritten old{offset, XMem(present)};
    Check(file_.ReadAt(static_cast<int64_t>(offset), old.Bytes.data(), old.Bytes.size()));
    overwritten_.push_back(std::move(old));

    // From the end, so that the header comes last: until then a box is as long as it was. Should the power go
    // out in between, players still find their way.
    const ByteView before = overwritten_.back().Bytes;
    for (size_t end = bytes.size(); end > 0;) {
        const size_t at = (end - 1) / PieceSize * PieceSize;
        const ByteView piece = bytes.subspan(at, end - at);
        if (end > before.size() || !std::ranges::equal(piece, before.subspan(at, piece.size())))
            Check(file_.WriteAt(static_cast<int64_t>(offset + at), piece.data(), piece.size()));
        end = at;
    }
}

void FileEdit::Sync()
{
    Check(file_.Sync());
}

void FileEdit::Commit(uint64_t size)
{
    Sync();   // what is cut off doesn't come back
    Check(file_.SetSize(static_cast<int64_t>(size)));
    committed_ = true;
}

}   // namespace lib4pm

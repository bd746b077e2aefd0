/*
 * Stores each distinct picture once and keeps large ones out of memory. StorePicture looks for a
 * living picture with the same hash and bytes, and otherwise creates one, whose constructor
 * appends the bytes to a shared temporary file. Load() reads them back, and the destructor gives
 * the space back once the last shared pointer is gone. One mutex guards the map of known pictures,
 * another one the end of the file.
 */
#include "artwork/picture_store.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text_tools.h"

#include <functional>
#include <map>
#include <mutex>
#include <stdexcept>

#include <fcntl.h>

namespace
{

// A file without a name, so that it disappears with the process.
class PictureFile
{
public:
    // Returns the position of the bytes, or -1 if they can't be written.
    int64_t Append(const XMem &bytes)
    {
        // The lock covers creating the file and moving end_, so that two threads can't get the
        // same position.
        const std::lock_guard lock(mutex_);
        if (!file_.IsOpen() && !Create())
            return -1;
        const int64_t position = end_;
        if (!file_.WriteAt(position, bytes.data(), bytes.size()))
            return -1;
        // Moves only after a successful write, so the next picture overwrites what a failed one
        // left behind.
        end_ += std::ssize(bytes);
        return position;
    }
    XMem Read(int64_t position, size_t size)
    {
        XMem bytes(size);
        if (!file_.ReadAt(position, bytes.data(), size))
            throw std::runtime_error("A picture can't be read from the temporary folder.");
        return bytes;
    }
    // Punching a hole returns the disk space but keeps the file size, so the positions of other
    // pictures stay valid. Append doesn't fill the holes; it writes at end_.
    void Free(int64_t position, size_t size)
    {
        // Without it, the file only stays larger.
        (void)fallocate(file_.Descriptor(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, position,
                        static_cast<off_t>(size));
    }

private:
    bool Create()
    {
        const XStr path = GetLargeTempFolder() + MakeUniqueTag() + L".pictures";
        return file_.Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None,
                          true, 0600) &&
               DeleteFile(path);
    }

    std::mutex mutex_;
    XFile file_;
    int64_t end_ = 0;
};

// Is never destroyed, because pictures of static objects may outlive it.
PictureFile &File()
{
    static PictureFile &file = *new PictureFile;
    return file;
}

constexpr size_t MinSizeInFile = 4096;

}   // namespace

// Members are initialised in the order of their declaration: info_ and size_ must stay before
// bytes_ in the class, because they read the parameter before it is moved.
StoredPicture::StoredPicture(XMem bytes, size_t hash)
    : info_(bytes), size_(bytes.size()), hash_(hash), bytes_(std::move(bytes))
{
    if (size_ >= MinSizeInFile)
        position_ = File().Append(bytes_);
    // A position of -1 means that the bytes are in memory, because they are fewer than 4096 or
    // couldn't be written.
    if (position_ >= 0)
        bytes_ = XMem();
}

StoredPicture::~StoredPicture()
{
    if (position_ >= 0)
        File().Free(position_, size_);
}

XMem StoredPicture::Load() const
{
    return position_ < 0 ? bytes_ : File().Read(position_, size_);
}

std::shared_ptr<const StoredPicture> StorePicture(XMem bytes)
{
    static std::mutex mutex;
    static std::multimap<size_t, std::weak_ptr<const StoredPicture>> byHash;
    static size_t cleanUpSize = 0;

    const size_t hash = std::hash<std::string_view>()(AsText(bytes));
    const std::lock_guard lock(mutex);
    // Different pictures can have the same hash, so the bytes decide. The lock is held until the
    // new entry is in the map, otherwise two threads could store the same picture twice.
    for (auto [entry, end] = byHash.equal_range(hash); entry != end; ++entry)
        if (auto existing = entry->second.lock(); existing && existing->Load() == bytes)
            return existing;
    // Expired entries are removed only when the map has about doubled, which keeps the cost per
    // picture low. If 100 entries remain, the next clean-up comes at 264.
    if (byHash.size() >= cleanUpSize) {
        std::erase_if(byHash, [](const auto &entry) { return entry.second.expired(); });
        cleanUpSize = 2 * byHash.size() + 64;
    }
    auto added = std::make_shared<const StoredPicture>(std::move(bytes), hash);
    // The map holds weak pointers, so it doesn't keep unused pictures alive.
    byHash.emplace(hash, added);
    return added;
}

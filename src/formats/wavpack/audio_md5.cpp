/*
 * Add appends audio to pending_, and the thread in Run takes all of it at once and hashes it
 * outside the lock, so that Add can go on meanwhile. Finish lets the thread process the rest
 * before it completes the sum. No Add may follow it.
 */
#include "formats/wavpack/audio_md5.h"

AudioMD5::AudioMD5()
{
    MD5Init(context_);
    thread_ = std::thread([this] { Run(); });
}

void AudioMD5::Run()
{
    XMem bytes;
    for (bool ended = false; !ended;) {
        bytes.clear();
        {
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [this] { return ended_ || !pending_.empty(); });
            pending_.swap(bytes);
            // Read under the same lock as the swap, so the last bytes are still hashed.
            ended = ended_;
        }
        changed_.notify_one();
        MD5Update(context_, bytes.data(), bytes.size());
    }
}

void AudioMD5::Add(const void *data, size_t size)
{
    constexpr size_t maxPending = 1 << 22;
    const auto *bytes = static_cast<const uint8_t *>(data);
    {
        std::unique_lock lock(mutex_);
        // Limits the backlog to about 4 MB. One block may exceed it.
        changed_.wait(lock, [this] { return pending_.size() < maxPending; });
        pending_.insert(pending_.end(), bytes, bytes + size);
    }
    changed_.notify_one();
}

AudioMD5::Digest AudioMD5::Finish()
{
    // False when the destructor calls this again.
    if (thread_.joinable()) {
        {
            const std::lock_guard lock(mutex_);
            ended_ = true;
        }
        changed_.notify_one();
        thread_.join();
    }
    uint8_t digest[16];
    MD5Final(digest, context_);
    return std::to_array(digest);
}

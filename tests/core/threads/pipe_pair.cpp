/*
 * Checks the owners of pipe descriptors and the reading and writing of pipes. An owner closes its
 * descriptor when it is destroyed or gets another one, and detaching passes that duty on. Reads
 * return what is there without waiting, while a long write needs a reader or an event that stops
 * it.
 */
#include "core/threads/pipe_pair.h"
#include "core/threads/events.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

namespace
{

std::span<const uint8_t> Bytes(std::string_view text)
{
    return {reinterpret_cast<const uint8_t *>(text.data()), text.size()};
}

TEST(DescriptorOwners, CloseWhatTheyOwnOnce)
{
    const auto isOpen = [](int descriptor) { return fcntl(descriptor, F_GETFD) >= 0; };
    clPipe pipe = clPipe::newPipe();
    ASSERT_TRUE(pipe.isOpen());
    const int readEnd = pipe.fdRead(), writeEnd = pipe.fdWrite();
    // Destructors run while errors are being handled, so closing must leave errno as it was.
    errno = ENOSPC;
    {
        clFD owner = pipe.detachRead();
        EXPECT_EQ(owner.fd(), readEnd);
        EXPECT_FALSE(pipe.isOpen());
        // The assignment closes the read end that the owner held before. The write end lives until
        // the block ends.
        owner = pipe.detachWrite();
        EXPECT_FALSE(isOpen(readEnd));
        EXPECT_TRUE(isOpen(writeEnd));
        errno = ENOSPC;
    }
    EXPECT_EQ(errno, ENOSPC);
    EXPECT_FALSE(isOpen(writeEnd));

    clFD invalid(writeEnd);
    EXPECT_FALSE(invalid.close());
    EXPECT_TRUE(invalid.close());   // it owns none any more
}

// A child's own streams get these numbers.
TEST(DescriptorOwners, NeverUseTheNumbersOfTheStandardStreams)
{
    const clFD input = clFD::dupOf(STDIN_FILENO);
    // Frees the number 0, which the system would give to the next descriptor. The copy in "input"
    // restores the stream before anything is checked.
    close(STDIN_FILENO);
    const clPipe pipe = clPipe::newPipe();
    const clFD copy = clFD::dupOf(pipe.fdRead());
    dup2(input.fd(), STDIN_FILENO);
    EXPECT_GT(pipe.fdRead(), 2);
    EXPECT_GT(pipe.fdWrite(), 2);
    EXPECT_GT(copy.fd(), 2);
}

TEST(PipePair, ReadsWhatIsThere)
{
    XPipePair pipe;
    ASSERT_TRUE(pipe.Create());
    EXPECT_EQ(pipe.ReadAvailable(), "");
    const std::string sent = std::string(10000, 'x') + "\r\nab";
    ASSERT_TRUE(pipe.Write(Bytes(sent), {}));
    EXPECT_EQ(pipe.ReadAvailable(), sent);

    ASSERT_TRUE(pipe.Write(Bytes("one\r\ntw"), {}));
    // "tw" has no line end yet, so it is held back until "o" completes it to "two".
    EXPECT_EQ(pipe.ReadLines().Join(L"|"), L"one");
    ASSERT_TRUE(pipe.Write(Bytes("o\r\nthree"), {}));
    EXPECT_EQ(pipe.ReadLines().Join(L"|"), L"two");
    pipe.CloseWriteFd();
    pipe.ReadLines();
    EXPECT_LT(pipe.ReadFd(), 0);
}

TEST(PipePair, WritesUntilItIsStopped)
{
    XPipePair pipe;
    ASSERT_TRUE(pipe.Create());
    const std::string large(1 << 20, 'x');   // more than a pipe can hold
    std::string received;
    std::thread reader([&] {
        while (received.size() < large.size() && WaitReadable(pipe.ReadFd(), WaitForever) == 1)
            received += pipe.ReadAvailable();
    });
    EXPECT_TRUE(pipe.Write(Bytes(large), {}));
    reader.join();
    EXPECT_EQ(received, large);

    clSignal stop;
    std::thread user([&] { stop.setState(true); });
    // Nobody reads now, so the pipe fills up and the write can end only through the signal.
    EXPECT_FALSE(pipe.Write(Bytes(large), {stop.waitHandle()}));
    user.join();
}

}   // namespace

/*
 * Checks reading from streams that deliver less than was asked for, and the encoding of text for
 * web addresses. The stream used here returns at most three bytes at a time, so longer reads
 * succeed only if the functions built on it repeat their calls.
 */
#include "core/threads/streams.h"
#include "core/text/web_text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace
{

// Returns a text in blocks of three bytes.
class SlowText : public KL::streamIn
{
public:
    explicit SlowText(std::string text) : text_(std::move(text)) {}

    size_t read(void *buffer, size_t length) override { return KL::readFully(*this, buffer, length); }
    size_t readNow(void *buffer, size_t length) override
    {
        const size_t count = std::min({length, text_.size(), size_t{3}});
        std::memcpy(buffer, text_.data(), count);
        text_.erase(0, count);
        return count;
    }

private:
    std::string text_;
};

TEST(Streams, ReportTheEndByAShortCountOrAnException)
{
    char buffer[10];
    SlowText stream("0123456789abcdef");
    // A single block gives "012". The next read needs two blocks for "34567", and "89" is skipped.
    // The six bytes "abcdef" are too few for seven, and the failed read uses them up, so nothing
    // is left to skip.
    EXPECT_EQ(stream.readSome(buffer, 10), 3u);
    EXPECT_EQ(stream.read(buffer, 5), 5u);
    EXPECT_EQ(std::string(buffer, 5), "34567");
    stream.skipExact(2);
    EXPECT_THROW(stream.readExact(buffer, 7), KL::invalid_input);
    EXPECT_EQ(stream.skip(1), 0u);
}

TEST(Streams, AreReadToTheirEndOrTheLimit)
{
    const std::string text(5000, 'x');
    for (const size_t limit : {size_t{0}, size_t{100}, size_t{2048}, size_t{5000}, SIZE_MAX}) {
        SlowText stream(text);
        EXPECT_EQ(KL::readAll(stream, limit).size(), std::min(limit, text.size()));
        // What remains shows that no more than the limit was taken: with 2048, 2952 bytes are
        // left.
        EXPECT_EQ(stream.skip(SIZE_MAX), text.size() - std::min(limit, text.size()));
    }
}

TEST(WebText, IsEncodedAndDecoded)
{
    const std::string odd = "/a b+c%/\xC3\xA4?";
    EXPECT_EQ(KL::percentEncode(odd, KL::KeptInPaths), "/a%20b%2Bc%25/%C3%A4%3F");
    EXPECT_EQ(KL::percentEncode(odd, KL::KeptInNames), "%2Fa%20b%2Bc%25%2F%C3%A4%3F");
    EXPECT_EQ(KL::percentDecode(KL::percentEncode(odd, "")), odd);
    // Malformed sequences stay as they are, and so does %00. Only %41 becomes a letter.
    EXPECT_EQ(KL::percentDecode("100%, %zz%4 %00%41%"), "100%, %zz%4 %00A%");
    EXPECT_EQ(KL::formDecode("a+b%2b"), "a b+");
    EXPECT_TRUE(KL::looksFormEncoded("a%20b"));
    EXPECT_FALSE(KL::looksFormEncoded("a%20 b"));
    EXPECT_EQ(KL::toHexString(0xAB, 4), "00ab");
    EXPECT_EQ(KL::toHexString(~uint64_t{0}), "ffffffffffffffff");
    EXPECT_THROW(KL::hexDigitValue('g'), KL::invalid_input);
}

}   // namespace

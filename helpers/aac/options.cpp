#include "options.h"

#include "audio/aac_bit_rates.h"

#include <charconv>
#include <stdexcept>
#include <vector>

static int64_t ParseNumber(const std::string &text)
{
    int64_t number = 0;
    const char *const end = text.data() + text.size();
    if (const auto result = std::from_chars(text.data(), end, number); result.ptr != end || text.empty())
        throw std::runtime_error("\"" + text + "\" is no number.");
    return number;
}

static void Require(bool isPossible, const char *problem)
{
    if (!isPossible)
        throw std::runtime_error(problem);
}

AACOptions ParseOptions(int count, char **arguments)
{
    constexpr const char *OnlyLC =
        "This encoder makes AAC-LC only. For HE-AAC there is none: choose the profile AAC-LC.";
    AACOptions options;
    std::vector<std::string> files;
    int index = 1;
    const auto next = [&]() -> std::string {
        Require(index < count, "The command line ends in the middle of an option.");
        return arguments[index++];
    };
    while (index < count) {
        const std::string word = next();
        if (word == "-b")
            options.BitRate = ParseNumber(next());
        else if (word == "-m")
            options.Mode = ParseNumber(next());
        else if (word == "-w")
            options.Bandwidth = ParseNumber(next());
        else if (word == "-p")
            Require(ParseNumber(next()) == 2, OnlyLC);
        else if (word == "-d")
            Require(next() == "aac", OnlyLC);
        else if (word == "-f")
            Require(next() == "m4af", "This encoder makes M4A files only.");
        else if (word == "-q")
            options.IsThorough = ParseNumber(next()) >= 31;
        else if (word == "-s")
            ParseNumber(next());   // the bit rate mode, of which this encoder has only one
        else if (word == "-u" || word == "-ue") {
            Require(next() == "vbrq", "The only property that can be set is vbrq.");
            options.Quality = ParseNumber(next());
        } else if (word == "--ignorelength")
            options.IgnoresLength = true;
        else if (word == "--soundcheck-generate")
            options.WritesSoundCheck = true;
        else if (word == "-o")
            options.Output = next();
        else if (word == "-" || !word.starts_with("-"))
            files.push_back(word);
        else if (word != "-S")   // -S is the silent mode, which is the default
            throw std::runtime_error("Unknown option " + word);
    }
    if (options.Output.empty() && files.size() == 2) {
        options.Output = files.back();
        files.pop_back();
    }
    Require(files.size() == 1 && !options.Output.empty(), "One input and one output are needed.");
    options.Input = files.front();
    return options;
}

int64_t AACOptions::BitRateFor(uint32_t channels) const
{
    if (Quality >= 0)
        return AACQualityBitRate(static_cast<uint32_t>(Quality), AACFormat::LC) * int64_t(500) * channels;
    if (Mode > 0)
        return AACModeBitRate(2, Mode, channels) * int64_t(1000);
    return BitRate;
}

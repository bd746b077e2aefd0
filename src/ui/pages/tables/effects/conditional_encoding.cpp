#include "ui/pages/tables/effects/effects.h"

#include <cstdlib>

namespace
{

// A limit is positive for "above" and negative for "below"; this bit adds "or equal".
constexpr int OrEqual = 0x80000;

XStr limitTitle(int64_t limit, XStr (*amount)(int64_t))
{
    const XStr text = amount(std::abs(limit) & ~OrEqual);
    const XStr side = limit > 0 ? L"above" : L"below";
    return limit == 0                  ? L"(not checked)"
           : std::abs(limit) & OrEqual ? text + L" or " + side
                                       : side + L" " + text;
}

XStr bitRateLimit(int64_t limit)
{
    if (limit == 1 || limit == 2)
        return limit == 1 ? L"is Lossless" : L"is not Lossless";
    return limitTitle(limit, [](int64_t rate) { return XStr::Printf(L"%d kbps", rate); });
}

XStr depthLimit(int64_t limit)
{
    return limitTitle(limit, [](int64_t bits) { return XStr::Printf(L"%d bit", bits); });
}

XStr sampleRateLimit(int64_t limit)
{
    return limitTitle(limit, [](int64_t rate) { return XStr::Printf(L"%dkHz", rate / 1000); });
}

std::vector<int> bitRateLimits()
{
    std::vector<int> limits = {0, 8};
    for (const int sign : {1, -1})
        for (const int rate : {16, 24, 32, 48, 64, 96, 128, 160, 192, 224, 256, 320})
            limits.push_back(sign * rate);
    limits.insert(limits.end(), {1, 2});
    return limits;
}

std::vector<int> sampleRateLimits()
{
    std::vector<int> limits = {0};
    for (const int equal : {0, OrEqual})
        for (const int sign : {1, -1})
            for (const int rate : {8000, 16000, 32000, 44100, 48000, 88200, 96000, 176400, 192000})
                limits.push_back(sign * (equal + rate));
    return limits;
}

Field limitField(XStr id, XStr label, const std::vector<int> &limits, XStr (*title)(int64_t))
{
    return Field{
        std::move(id), FieldKind::Popup, StoredAs::Number, std::move(label), 0, numberChoices(limits, title)}
        .keepingUnlisted(title);
}

}   // namespace

PageTable conditionalEncodingTable()
{
    const std::vector<int> depths = {
        0, 8, 16, OrEqual + 8, OrEqual + 16, OrEqual + 24, -24, -16, -OrEqual - 16, -OrEqual - 24};
    Choices fileTests =
        indexedChoices({L"(not checked)", L"Source is Newer than Destination", L"Source Has Archive Set",
                        L"Source Has Archive Unset", L"Destination Exists", L"Destination Does not Exist",
                        L"Destination is Newer than Source"});
    fileTests[2].offered = fileTests[3].offered = false;   // Linux has no archive attribute
    return {L"Conditional Encoding",
            {noteField(L"Copies or skips the files that meet conditions, instead of converting them. Files "
                       L"that other effects change are encoded, not copied."),
             {L"action", FieldKind::Popup, StoredAs::Number, L"&Action", 0,
              indexedChoices({L"Copy 1:1 Source to Destination", L"Skip File"})},
             {L"cond", FieldKind::Popup, StoredAs::Number, L"&When", 0,
              indexedChoices({L"If Any Condition Matches", L"If All Conditions Match"})},
             limitField(L"bitrate", L"&Bit rate", bitRateLimits(), bitRateLimit),
             limitField(L"bitdepth", L"Bit &depth", depths, depthLimit),
             limitField(L"freq", L"Sample &rate", sampleRateLimits(), sampleRateLimit),
             {L"gen", FieldKind::Popup, StoredAs::Number, L"&Files", 0, fileTests},
             Field{L"ext", FieldKind::Text, StoredAs::Text, L"Source &extension"}.withHint(
                 L"such as .mp3; .m4a")}};
}

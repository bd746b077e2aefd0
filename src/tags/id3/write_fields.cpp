/*
 * Turns a map of fields back into ID3v2 frames, while frames of unedited fields stay as they are.
 * WriteFields reads the existing frames again, compares the result with the wanted fields, and
 * lets FrameWriter create frames for the differences only. KeepPlayCounts and KeepLanguages then
 * carry over what fields can't express, and the untouched frames are appended. FrameWriter takes
 * each field out of its map once a frame holds it completely, and what remains gets a frame with a
 * description.
 */
#include "tags/id3/field_table.h"

#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/dates.h"
#include "tags/id3/people.h"

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

using namespace id3fields;
using namespace id3parser;

namespace
{

using Values = std::vector<XStr>;

// Creates the frames for fields.
class FrameWriter
{
public:
    FrameWriter(int version, const ID3FieldOptions &options, ID3FieldMap fields)
        : version_(version), options_(options), fields_(std::move(fields))
    {
        // Frames have UTF-8 only since version 2.4.
        if (version_ < 4 && options_.Encoding == textEncoding::UTF8)
            options_.Encoding = textEncoding::UTF16;
    }

    std::vector<frame> Run()
    {
        // These two go first because they merge fields that share a frame. The rules below must
        // not find the parts again.
        JoinMovementCount();
        WritePeople();
        for (const Rule &rule : Rules) {
            // WriteField may add a frame with a part of the value and still return false. The
            // field then stays in the map, and WriteNamedField stores the full value as well.
            const auto field = fields_.find(FieldOf(rule, options_));
            if (rule.IsFor(version_) && field != fields_.end() && WriteField(rule, field->second))
                fields_.erase(field);
        }
        for (const auto &[name, values] : fields_)
            WriteNamedField(name, values);
        return std::move(frames_);
    }

private:
    void Add(uint32_t id, const Values &texts, textEncoding encoding)
    {
        // A text that survives the conversion to ANSI and back can be marked as having an unknown
        // encoding. If one text of the frame doesn't, the whole frame gets the given encoding.
        const auto isAnsi = [](const XStr &text) { return XStr::FromAnsi(text.ToAnsi()) == text; };
        const bool isUnknown = options_.KeepsUnknownEncodings && std::ranges::all_of(texts, isAnsi);
        frames_.push_back(makeTextFrame(id, isUnknown ? textEncoding::Unknown : encoding, texts));
    }

    // Returns false if the field has no frame of its own, and must be stored in one with a description.
    bool WriteField(const Rule &rule, const Values &values);
    void JoinMovementCount();
    void WritePeople();
    bool WriteDate(uint32_t id, const XStr &date);
    bool WriteYear(const XStr &date);
    bool WriteRating(const XStr &rating);
    void WriteNamedField(const XStr &name, const Values &values);
    void WriteComments(const XStr &description, const Values &values);

    int version_;
    ID3FieldOptions options_;
    ID3FieldMap fields_;
    std::vector<frame> frames_;
};

bool IsDate(const XStr &text)
{
    // A period such as "2004-05-01/2004-05-07" is also a date.
    XStr first, second;
    text.SplitAt(L"/", first, second);
    return IsTimestamp(text) || (IsTimestamp(first) && IsTimestamp(second));
}

XMem MakeIdentifier(std::string_view owner, const XStr &id)
{
    const std::string data = std::string(owner) + '\0' + id.ToAnsi();
    return {data.begin(), data.end()};
}

// One frame contains both.
void FrameWriter::JoinMovementCount()
{
    // Number "3" and count "12" become "3/12", which ReadMovementNumber splits again. If either is
    // missing, the other stays as it is.
    const auto number = fields_.find(L"Movement Number"), count = fields_.find(MovementCount);
    if (number == fields_.end() || count == fields_.end())
        return;
    number->second[0] += L"/" + count->second[0];
    fields_.erase(count);
}

// Version 2.3 has one list for all.
void FrameWriter::WritePeople()
{
    auto [involved, musicians] = TakePeople(fields_);
    // The exchange leaves the musicians empty, so that no second list is written below.
    if (version_ < 4)
        std::ranges::move(std::exchange(musicians, {}), std::back_inserter(involved));
    if (!involved.empty())
        Add(frameId(version_ < 4 ? "IPLS" : "TIPL"), involved, options_.Encoding);
    if (!musicians.empty())
        Add(frameId("TMCL"), musicians, options_.Encoding);
}

bool FrameWriter::WriteField(const Rule &rule, const Values &values)
{
    // Every field needs at least one value, since the cases use values[0] without a check.
    const uint32_t id = rule.Id();
    const bool single = values.size() == 1;
    switch (rule.HowStored) {
    case Text:
        // Version 2.3 has no frames with several values, so two values return false here and get
        // frames with a description.
        if (single || version_ == 4)
            Add(id, values, options_.Encoding);
        return single || version_ == 4;
    case Texts:
        // SplitNames undoes this when the tag is read: "Ann/Ben" gives two values again.
        Add(id, version_ == 4 ? values : Values{Join(values, L"/")}, options_.Encoding);
        return true;
    case Number:
    case MovementNumber:
        Add(id, {values[0]}, textEncoding::Latin1);
        return true;
    case Flag:
        Add(id, {IsYes(values[0]) ? XStr(L"1") : values[0]}, textEncoding::Latin1);
        return true;
    case Podcast:
        // Any other value writes nothing but still counts as done, so that it isn't stored under a
        // description instead.
        if (IsYes(values[0]))
            frames_.push_back({id, XMem(4)});
        return true;
    case FeedUrl:
        frames_.push_back(makeUrlFrame(id, values[0]));
        return true;
    case RecordingId:
        // Several identifiers can't share this frame, and are left to WriteNamedField.
        if (single)
            frames_.push_back({id, MakeIdentifier(RecordingIdOwner, values[0])});
        return single;
    case Url:
        if (!values[0].Contains(L":"))
            return false;   // a license may be a text
        if (single)
            frames_.push_back(makeUrlFrame(id, values[0]));
        return single;
    case Date:
        return single && WriteDate(id, ToTimestamp(values[0]));
    case OriginalYear: {
        const XStr year = YearWithoutDate(values[0]);
        if (!single || !MatchesPattern(year, L"####"))
            return false;
        Add(id, {year}, textEncoding::Latin1);
        return year == values[0];   // a full date also gets a frame with a description
    }
    case Year:
        return single && WriteYear(values[0]);
    case Genre: {
        Values genres = values;
        // An opening bracket would be read as the start of a genre code. "(Foo" is therefore
        // stored as "((Foo", which DecodeGenres reverses.
        for (XStr &genre : genres)
            if (genre.StartsWith(L"("))
                genre.InsertChar(L'(', 1);
        Add(id, version_ == 4 ? genres : Values{Join(genres, L";")}, options_.Encoding);
        return true;
    }
    case Rating:
        return single && WriteRating(values[0]);
    case Lyrics:   // only one frame may have the same language and description
        // The descriptions are empty, "2", "3" and so on.
        for (size_t i = 0; i < values.size(); i++)
            Add(id, {i == 0 ? XStr() : XStr::FromInt64(static_cast<int64_t>(i) + 1), values[i]},
                options_.Encoding);
        return true;
    case PartOfDate:   // written together with the year
    case People:
    case Comment:
    case UserText:
    case UserUrl:
        return false;
    }
    return false;
}

// For a text that is no date but contains a year, the frame contains only that, so that players show it.
bool FrameWriter::WriteDate(uint32_t id, const XStr &date)
{
    const XStr year = YearWithoutDate(date);
    const bool isDate = IsDate(date);
    if (isDate || IsTimestamp(year))
        Add(id, {isDate ? date : year}, textEncoding::Latin1);
    return isDate;
}

// Version 2.3 has no frame for seconds, and none for a month without its day, which other programs would show
// as day 0.
bool FrameWriter::WriteYear(const XStr &text)
{
    constexpr uint32_t year = frameId("TYER"), day = frameId("TDAT"), time = frameId("TIME");
    constexpr int64_t onlyMonth = 7;
    XStr date = ToTimestamp(text);
    // Handles texts that are no timestamp. With the strict option, or if they contain a year,
    // WriteDate decides what the frame gets. Others are written as they are by the next branch,
    // which also serves the option for whole dates.
    if (!IsTimestamp(date) && (options_.StrictYear || IsTimestamp(YearWithoutDate(date))))
        return WriteDate(year, date);
    if (!IsTimestamp(date) || (options_.WholeDateInYear && !options_.StrictYear)) {
        Add(year, {text}, textEncoding::Latin1);
        return true;
    }
    Add(year, {date.Left(4)}, textEncoding::Latin1);
    // Positions count from 1 and include the last one. For "2004-05-12T13:45", part(6) is "05",
    // part(9) is "12", part(12) is "13" and part(15) is "45", so the frames contain "2004", "1205"
    // and "1345".
    const auto part = [&date](int64_t first) { return date.SubStr(first, first + 1); };
    // Cutting "2004-00-12" to "2004" also skips the day and time frames below, and the year then
    // counts as complete.
    if (part(6) == L"00")   // an unknown month
        date = date.Left(4);
    if (date.Length() > onlyMonth)
        Add(day, {part(9) + part(6)}, textEncoding::Latin1);
    // The text must reach the minutes, since the time frame needs four digits.
    if (date.Length() >= 16)
        Add(time, {part(12) + part(15)}, textEncoding::Latin1);
    return date.Length() != onlyMonth;   // the month also gets a frame with a description
}

bool FrameWriter::WriteRating(const XStr &rating)
{
    const int64_t value = rating.ToInt64();
    // The range also protects the index into RatingBytes. Other values are left to
    // WriteNamedField.
    if (value < 1 || value > 10)
        return false;
    constexpr std::string_view player = "Windows Media Player 9 Series";
    frame made{frameId("POPM"), XMem(player.begin(), player.end())};
    // After the 29 characters of the name come a zero, the rating at index 30 and the counter, 35
    // bytes in all. Growing the data fills them with zeros.
    made.data.resize(player.size() + 6);   // includes a 4-byte play counter
    made.data[player.size() + 1] = RatingBytes[value];
    frames_.push_back(std::move(made));
    return true;
}

void FrameWriter::WriteComments(const XStr &description, const Values &values)
{
    // A popular player reads back the data that it stores in comments only as Latin-1.
    const bool plain =
        description.StartsWith(L"iTun") && std::ranges::all_of(values, [](const XStr &value) {
            return value.Text().find_first_not_of(L" 0123456789ABCDEFabcdef") == std::wstring::npos;
        });
    for (const XStr &value : values)
        Add(frameId("COMM"), {description, value}, plain ? textEncoding::Latin1 : options_.Encoding);
}

void FrameWriter::WriteNamedField(const XStr &name, const Values &values)
{
    constexpr std::wstring_view comment = L"Comment", link = L"User defined URL link";
    const XStr custom =
        name.Equals(UnnamedText, true) ? XStr() : CommonNameOfField(name, NamesIn::CustomFields);
    const auto description = [&name](std::wstring_view prefix) {
        // For "Comment Mood", this starts at the blank behind the prefix, which is then trimmed,
        // and gives "Mood". For "Comment" alone, the result is empty.
        XStr text = name.Mid(static_cast<int64_t>(prefix.size()) + 1);
        text.TrimLeft();
        return text;
    };
    if (name.StartsWith(IdentifierPrefix, true)) {
        const std::string owner = name.Mid(std::ssize(IdentifierPrefix) + 1).ToAnsi();
        for (const XStr &id : values)
            frames_.push_back({frameId("UFID"), MakeIdentifier(owner, id)});
    } else if (name.StartsWith(link, true)) {
        for (const XStr &url : values)
            frames_.push_back(makeUserUrlFrame(options_.Encoding, description(link), url));
    } else if (name.Equals(comment, true) || name.StartsWith(L"Comment ", true)) {
        const XStr text = description(comment);
        WriteComments(text.Equals(L"iTunNORM", true) ? L"iTunNORM" : text, values);
    } else if (IsReplayGain(name)) {
        Add(frameId("TXXX"), {name, values[0]}, textEncoding::Latin1);
    } else if (version_ == 4 || SeparatesValuesBySlashes(name)) {
        // The first text of the frame is its description. Version 2.4 puts all values behind it,
        // and version 2.3 only a joined one. Where slashes don't separate the values of a field,
        // version 2.3 gets one frame for each value instead.
        Values texts = version_ == 4 ? values : Values{Join(values, L"/")};
        texts.insert(texts.begin(), custom);
        Add(frameId("TXXX"), texts, options_.Encoding);
    } else {
        for (const XStr &value : values)
            Add(frameId("TXXX"), {custom, value}, options_.Encoding);
    }
}

// Tells whether a new frame displaces an old one with the same id that gives no field. The ids
// listed here may occur repeatedly, so their old frames can stay beside new ones.
bool IsUnique(uint32_t id)
{
    constexpr uint32_t repeated[] = {frameId("COMM"), frameId("TXXX"), frameId("WXXX"),
                                     frameId("USLT"), frameId("POPM"), frameId("UFID")};
    return std::ranges::find(repeated, id) == std::end(repeated);
}

// Whether a rating, which may be 0, follows the name of the player.
bool HasRatingByte(const frame &item)
{
    // Without a zero the distance is 0, and with a zero as the last byte it is 1. Neither leaves a
    // byte for the rating.
    return item.data.end() - std::ranges::find(item.data, 0) > 1;
}

// Players store their play counts together with the ratings. So a new rating is written into the old frames,
// and they are removed with the rating only if they contain no play count.
void KeepPlayCounts(std::span<const frame> replaced, std::vector<frame> &frames)
{
    const auto isRating = [](const frame &item) { return item.id == frameId("POPM"); };
    // Requires a byte behind the zero. WriteFields assigns only such rating frames to a field, so
    // the replaced ones have it.
    const auto ratingOf = [](auto &item) { return std::ranges::find(item.data, 0) + 1; };
    if (std::ranges::none_of(replaced, isRating))
        return;
    const auto added = std::ranges::find_if(frames, isRating);
    // The new frame only delivers its rating byte and is then dropped in favour of the old ones.
    // Without a new rating, the byte becomes 0.
    const uint8_t rating = added == frames.end() ? uint8_t{0} : *ratingOf(*added);
    std::erase_if(frames, isRating);
    for (frame old : replaced) {
        if (!isRating(old))
            continue;
        *ratingOf(old) = rating;
        // Checks the rating together with the counter. With the rating removed, a frame that
        // counts 5 plays stays, and one that counts 0 disappears.
        if (std::any_of(ratingOf(old), old.data.end(), [](uint8_t byte) { return byte != 0; }))
            frames.push_back({old.id, std::move(old.data)});
    }
}

// Fields contain neither the languages of comments and lyrics nor the descriptions of lyrics. Edited texts
// keep those of the frames that they replace. Frames whose text was not edited stay as they were.
void KeepLanguages(std::vector<frame> replaced, std::span<frame> frames)
{
    // The code below accesses the description and the text by index, so frames with fewer texts
    // are left out.
    const auto isText = [](const frame &item) { return hasLanguage(item.id) && getTexts(item).size() > 1; };
    std::erase_if(replaced, std::not_fn(isText));
    // Points into the new frames, whose number must not change until the end.
    std::vector<frame *> added;
    for (frame &item : frames)
        if (isText(item))
            added.push_back(&item);
    // If one text replaces several, it replaces the English one, which is the only one that some players
    // show.
    for (const uint32_t id : {frameId("COMM"), frameId("USLT")})
        if (std::ranges::count(added, id, &frame::id) == 1)
            std::stable_partition(replaced.begin(), replaced.end(), [id](const frame &old) {
                // The language follows the encoding byte. Matching takes the first suitable frame,
                // so moving the English ones to the front prefers them.
                return old.id == id && AsText(old.data).substr(1, 3) == "eng";
            });
    const auto keepLanguage = [&replaced](frame &addedFrame, bool sameText) {
        const Values texts = getTexts(addedFrame);
        const auto match = std::ranges::find_if(replaced, [&](const frame &candidate) {
            const Values oldTexts = getTexts(candidate);
            // A comment must have the same description. For lyrics it is ignored, because
            // WriteField only numbers them.
            return candidate.id == addedFrame.id && (!sameText || oldTexts[1] == texts[1]) &&
                   (candidate.id == frameId("USLT") || oldTexts[0].Equals(texts[0], true));
        });
        if (match == replaced.end())
            return false;
        // For an unchanged text, the old frame returns as a whole, including its encoding.
        if (sameText) {
            addedFrame = std::move(*match);
        } else {
            constexpr size_t start = 1, length = 3;
            addedFrame = makeTextFrame(addedFrame.id, textEncoding{addedFrame.data[0]},
                                       {getTexts(*match)[0], texts[1]});
            std::copy_n(&match->data[start], length, &addedFrame.data[start]);
        }
        // Each old frame passes on its language only once.
        replaced.erase(match);
        return true;
    };
    // Identical texts are matched first, so that an edited text can't take their frames. If "A"
    // and "B" become "A" and "C", "A" gets its own frame back, and "C" then inherits the language
    // of "B".
    for (const bool sameText : {true, false})
        std::erase_if(added, [&](frame *item) { return keepLanguage(*item, sameText); });
}

using FieldNames = std::set<XStr, NoCaseLess>;

// Returns the fields whose frames must be written. Fields that share a frame are written together.
FieldNames ChangedFields(const ID3FieldMap &stored, const ID3FieldMap &fields)
{
    FieldNames changed;
    const auto insertChanged = [&changed](const ID3FieldMap &first, const ID3FieldMap &second) {
        for (const auto &[name, values] : first)
            if (const auto other = second.find(name); other == second.end() || other->second != values)
                changed.insert(name);
    };
    // The first call finds edited and removed fields, the second one those that are new.
    insertChanged(stored, fields);
    insertChanged(fields, stored);
    if (changed.contains(MovementCount) || changed.contains(L"Movement Number"))
        changed.insert({MovementCount, L"Movement Number"});
    // A list of people is replaced as a whole. If only the producer were written again, the
    // engineer in the same list would be lost.
    if (std::ranges::any_of(changed, IsPeopleField))
        for (const auto &[name, values] : fields)
            if (IsPeopleField(name))
                changed.insert(name);
    return changed;
}

}   // namespace

// The fields must be the complete set and not only the edits, because a stored field that is
// missing from them counts as removed.
void WriteFields(tag &parsed, const ID3FieldMap &fields, const ID3FieldOptions &userOptions)
{
    if (parsed.version == 2)   // which is never written
        parsed.version = 3;

    FieldNames changed = ChangedFields(ReadFields(parsed.frames, parsed.version, userOptions), fields);
    ID3FieldOptions options = userOptions;
    // Replaces the user's setting: the tag keeps the meaning that its TIT1 frame already has.
    options.WorkInTIT1 = HasWorkInTIT1(parsed.frames);
    std::vector<XStr> carried;   // the field of each frame; empty if it has none
    for (const frame &item : parsed.frames) {
        // Reading each frame alone shows which field it belongs to. Of several fields in one
        // frame, the first name is enough, since ChangedFields marks those that share a frame
        // together.
        const ID3FieldMap own = ReadFields({&item, 1}, parsed.version, options);
        const Rule *const rule = item.opaque ? nullptr : FindRule(item.id);
        // These frames belong to their field even if they give it no value.
        const bool isPart =
            rule && (rule->HowStored == PartOfDate || (rule->HowStored == Rating && HasRatingByte(item)));
        // Assigned to the year, so that an old month doesn't outlive a changed year.
        carried.push_back(HoldsMonth(item) ? XStr(L"Year")
                          : isPart         ? XStr(rule->Field)
                          : own.empty()    ? XStr()
                                           : own.begin()->first);
    }
    if (options.WorkInTIT1 && !fields.contains(L"Grouping")) {   // then, TIT1 would be read as the grouping
        options.WorkInTIT1 = false;
        // The work counts as changed even if its value is the same, so that its old frame is
        // replaced.
        changed.insert(L"Work");
    }

    ID3FieldMap written = fields;
    std::erase_if(written, [&changed](const auto &field) { return !changed.contains(field.first); });
    std::vector<frame> frames = FrameWriter(parsed.version, options, std::move(written)).Run();
    std::set<uint32_t> given;
    for (const frame &item : frames)
        if (IsUnique(item.id))
            given.insert(item.id);
    std::vector<frame> replaced, kept;
    // A frame of a changed field is replaced. One of an unchanged field is kept, as is one without
    // a field, unless a new frame has the same unique id. In that case it is dropped.
    for (size_t i = 0; i < carried.size(); i++)
        if (!carried[i].IsEmpty() && changed.contains(carried[i]))
            replaced.push_back(std::move(parsed.frames[i]));
        else if (!carried[i].IsEmpty() || !given.contains(parsed.frames[i].id))
            kept.push_back(std::move(parsed.frames[i]));
    // This must come first, since the next call moves the replaced frames away.
    KeepPlayCounts(replaced, frames);
    KeepLanguages(std::move(replaced), frames);
    std::ranges::move(kept, std::back_inserter(frames));
    parsed.frames = std::move(frames);
}

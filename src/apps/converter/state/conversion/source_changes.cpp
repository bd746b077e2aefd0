/*
 * Works out in advance what a profile does to the user's own files and tags, and puts it into
 * sentences to show. One part goes through the outputs of a profile and collects the tasks and
 * effects that change, move or delete sources. Another judges single effects, partly by running
 * them on made-up tags, to find those that suit one conversion only. The last applies a filename
 * pattern to the ticked entries of a ConversionSetup and compares the outcome with the tags in its
 * cache. The functions share only constant tables.
 */
#include "apps/converter/state/conversion/source_changes.h"

#include "core/files/paths.h"
#include "core/text/options.h"
#include "core/text/text_tools.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"
#include "engine/properties.h"
#include "naming/chosen_folder.h"
#include "naming/variables.h"
#include "naming/vocabulary.h"
#include "platform/volumes.h"
#include "tags/common_names.h"
#include "tasks/filename_pattern.h"
#include "ui/models/text.h"
#include "ui/pages/tables/effects/tag_rules.h"

#include <QStringList>

#include <algorithm>

// Adds the first two rules even if their options are missing. findSourceChanges() reports a task
// once per rule, so a task without rules would go unnoticed.
static XStrList arrangementRules(const XStr &options)
{
    const XListElementValue chosen(options);
    XStrList rules;
    rules.Add(L"Root folder: " + chosen.Value(L"root"));
    rules.Add(L"Arrangement: " + chosen.Value(L"naming"));
    if (chosen.Contains(L"overwrite"))
        rules.Add(L"Overwrite existing files");
    return rules;
}

static XStrList filenameRules(const XStr &options)
{
    XStrList rules;
    rules.Add(FilenamePattern(XListElementValue(options)));
    return rules;
}

// The tasks that change or move the files themselves.
static const struct {
    // Must equal the name in the encoder's description, including the brackets.
    std::wstring_view encoder;
    // Keeps its %1, which is filled in only when the affected files are known.
    const char *statement;
    const char *action;
    XStrList (*rules)(const XStr &options);
    bool readsNames = false;
    bool hidesRules = false;
    bool movesFiles = false;
} Tasks[] = {
    {L"[Arrange Audio]", "[Arrange Audio] will move %1.", "Move Files", arrangementRules, false, false, true},
    {L"[ID Tag Update]", "[ID Tag Update] will change the tags of %1.", "Change Tags", describeTagRules,
     false, true},
    {L"[Tag From Filename]", "[Tag From Filename] will change the tags of %1.", "Change Tags", filenameRules,
     true},
};

// A task yields one change per rule, an effect at most one, without a rule. Callers such as
// editsSources() tell the two apart by that.
std::vector<SourceChange> findSourceChanges(const ZKTProfile &profile, bool inAnyFolder)
{
    std::vector<SourceChange> changes;
    for (const ZKTMultiEncEntry &output : profile.multiEncoders()) {
        // Without a description, the whole output is skipped, including its effects.
        const QXEncoderDesc *const encoder = output.encoderDesc();
        if (!encoder)
            continue;
        for (const auto &task : Tasks)
            if (encoder->name == task.encoder)
                for (const XStr &rule : task.rules(output.encoderArgsV2.strArgs))
                    changes.push_back({task.statement, task.action, rule, output.encoderArgsV2.strArgs,
                                       task.readsNames, task.hidesRules, task.movesFiles});
        if (encoder->ignoresEffects)
            continue;
        for (const ChainEffect &effect : output.dspEffects) {
            // Deleting takes precedence: an effect with both properties is reported once, as
            // deleting or, with the recycle option, as moving to the trash.
            if (GetEffectProperty(effect, Property::DeletesSource))
                changes.push_back({XListElementValue(effect.Options).Contains(L"recycle")
                                       ? "\"" + toQ(effect.Path) + "\" will move %1 to the trash."
                                       : "\"" + toQ(effect.Path) + "\" will delete %1.",
                                   "Convert and Delete"});
            else if ((inAnyFolder || !output.fileNaming.isSameFolder()) &&
                     GetEffectProperty(effect, Property::MovesFilesAtEnd))
                changes.push_back(
                    {"\"" + toQ(effect.Path) + "\" will move pictures and the like out of the folders of %1.",
                     "Convert and Move"});
        }
    }
    return changes;
}

bool editsSources(const ZKTProfile &profile)
{
    // This encoder has no row in Tasks, so findSourceChanges() doesn't report it and it needs its
    // own test.
    const auto isMeasured = [](const ZKTMultiEncEntry &output) { return output.encoder == L"[ReplayGain]"; };
    // Effects have no rules. If they can't delete or move something, the files are converted nevertheless.
    const auto isTask = [](const SourceChange &change) { return !change.rule.IsEmpty(); };
    return std::ranges::any_of(profile.multiEncoders(), isMeasured) ||
           std::ranges::any_of(findSourceChanges(profile), isTask);
}

// Returns the root only if at least one folder has another mount point. An empty root or an empty
// set of folders gives an empty string.
XStr findRootOnOtherDisk(const std::set<XStr> &folders, const XStr &options)
{
    const XListElementValue chosen(options);
    const XStr root = FindChosenFolder(chosen.Value(L"root"), chosen, L"rootbookmark");
    const MountedVolumes volumes;
    const std::string disk = volumes.FindPoint(PathToOS(root));
    const bool isOther = !root.IsEmpty() && std::ranges::any_of(folders, [&](const XStr &folder) {
        KL::checkAbort();
        return volumes.FindPoint(PathToOS(folder)) != disk;
    });
    return isOther ? root : XStr();
}

bool cutsSongs(const ChainEffect &effect)
{
    return IsOneOfNoCase(effect.Path, {L"Trim", L"Grabber", L"Maximum Length"});
}

bool makesOtherVersion(const ChainEffect &effect)
{
    return cutsSongs(effect) ||
           IsOneOfNoCase(effect.Path, {L"Fade", L"Insert Audio", L"Karaoke (Voice, Instrument Removal)",
                                       L"Loop", L"Reverse", L"Speed", L"Write Silence"});
}

// The names end with a space because the quoted value is put right behind them.
static constexpr std::pair<const wchar_t *, const char *> ShownFields[] = {
    {L"Artist", "the artist "}, {L"Album", "the album "}, {L"Title", "the title "}};

// A text of exactly maxLength characters is unchanged. With a limit of 40, a longer one keeps its
// first 28 and last 12 characters, so that the end of a file name with its extension stays
// visible. maxLength must not be below 12.
XStr shortLine(XStr text, int64_t maxLength)
{
    text.Replace(L"\r", L" ");
    text.Replace(L"\n", L" ");
    constexpr int64_t end = 12;
    return text.Length() > maxLength ? text.Left(maxLength - end) + L"…" + text.Right(end) : text;
}

static QString quoted(const XStr &text)
{
    return '"' + toQ(shortLine(text, 40)) + '"';
}

// Returns for example: the artist "Ann" and the album "Live".
static QString listTags(const NTag &tags)
{
    QStringList values;
    for (const auto &[field, name] : ShownFields)
        if (const XStr value = tags.GetValue(field); !value.IsEmpty())
            values += name + quoted(value);
    // The last value is taken out so that "and" can precede it instead of a comma. A single value
    // is returned alone, and no values give an empty string.
    const QString last = values.isEmpty() ? QString() : values.takeLast();
    return values.isEmpty() ? last : values.join(", ") + " and " + last;
}

static QString describeTags(const XStr &path, const NTag &tags)
{
    const QString values = listTags(tags);
    // Stays empty if none of the shown fields has a value, for example if only a track number was
    // found.
    return values.isEmpty() ? values : "For example, " + quoted(GetFileName(path)) + " gets " + values + ".";
}

// Runs the effect on two made-up songs, one with "1" in each shown field and one with "2". A rule
// that sets the album to "Live" gives the same result for both and is listed. A field that is
// untouched, or copied from another, still differs and is cleared.
QString describeSameTags(const ChainEffect &effect)
{
    const auto change = [&](const wchar_t *ownValue) {
        NTag tags;
        for (const auto &[field, name] : ShownFields)
            tags.SetValue(field, ownValue);
        NamingApplyTagEffects(tags, WriteDSPChain({effect}));
        return tags;
    };
    NTag tags = change(L"1");
    const NTag others = change(L"2");   // rules can use the songs' own tags
    for (const auto &[field, name] : ShownFields)
        if (tags.GetValue(field) != others.GetValue(field))
            tags.SetValue(field, L"");
    return listTags(tags);
}

bool givesSameTags(const ChainEffect &effect)
{
    return !describeSameTags(effect).isEmpty();
}

DSPChain findOneTimeEffects(const ZKTProfile &profile)
{
    DSPChain found;
    for (const ZKTMultiEncEntry &output : profile.multiEncoders())
        std::ranges::copy_if(output.dspEffects, std::back_inserter(found), [&](const ChainEffect &effect) {
            // In a user profile, cuts and fixed tags are taken as meant to last, so they count
            // only elsewhere. Effects that write a named playlist count in both.
            return ((makesOtherVersion(effect) || givesSameTags(effect)) && !profile.isUserProfile()) ||
                   WritesNamedPlaylist(effect);
        });
    return found;
}

static bool isTagVariable(const XStr &text)
{
    // Null if no variable is recognised at the start of the text, which then counts as no tag
    // variable.
    const NamingVariable *const variable = FindNamingVariable(text, 0);
    return variable && variable->NeedsTags;
}

static QString describeOwnTags(const NTag &tags)
{
    QStringList lines;
    for (const STInternalTag &element : tags.Tags) {
        // The brackets are added because variables are looked up in this form.
        const XStr text = L"[" + element.Name + L"]";
        if (isTagVariable(text) || IsCommonField(element.Name))
            continue;
        // Suggested only if it is a tag variable itself. If [Artist] is found for [Artst], the
        // line ends with the question whether [Artist] was meant.
        const XStr similar = FindSimilar(text);
        lines += toQ(shortLine(text, 40)) + " becomes a tag of your own." +
                 (isTagVariable(similar) ? " Did you mean " + toQ(similar) + "?" : QString());
    }
    return lines.join('\n');
}

// Filling an empty field is no replacement, nor is a field for which the name gives nothing. "Ann"
// to "Bob" counts, an empty artist to "Bob" doesn't.
static bool replacesTags(const NTag &old, const NTag &tags)
{
    return std::ranges::any_of(ShownFields, [&](const auto &field) {
        const XStr before = old.GetValue(field.first), value = tags.GetValue(field.first);
        return !before.IsEmpty() && !value.IsEmpty() && value != before;
    });
}

TagsFromNames findTagsFromNames(const ConversionSetup &setup, const XStr &options)
{
    const XListElementValue chosen(options);
    const XStr pattern = FilenamePattern(chosen);
    TagsFromNames found;
    for (size_t i = 0; i < setup.entries.size(); ++i) {
        const XStr &path = setup.entries[i].source2.urlPerceived();
        // Unticked entries are treated like names that yield no tags: both are skipped and not
        // counted.
        const std::optional<NTag> tags =
            setup.entries[i].checked ? ReadTagsFromPath(path, pattern) : std::nullopt;
        if (!tags)
            continue;
        // Relies on the cache having the order of the entries. Null means that there is no info
        // for the file, so it can't be compared and is counted as unread below.
        const QXMediaFileInfo *const info = setup.infoCache().infoForIndex(i);
        const bool isReplaced = info && replacesTags(info->IDTags, *tags);
        // The first file is enough, since the same pattern is applied to all names.
        if (found.count == 0)
            found.ownTags = describeOwnTags(*tags);
        // Must precede the counters below. The first file serves as the example until one comes
        // whose tags would be replaced; that one then stays. If only the second and third of three
        // files have other tags, the second is shown.
        if (found.count == 0 || (isReplaced && found.replaced == 0))
            found.example = describeTags(path, *tags);
        ++found.count;
        found.replaced += isReplaced;
        found.unread += info == nullptr;
    }
    if (found.replaced > 0) {
        // The example is never empty here, because a replaced tag is one of the shown fields.
        // Files without info might have other tags as well, hence "At least".
        found.example += QString(found.unread == 0 ? " %1" : " At least %1").arg(found.replaced) +
                         (found.replaced == 1 ? " of the files has other tags now."
                                              : " of the files have other tags now.");
    }
    found.removesOthers = chosen.Contains(L"dropidtags");
    // The example can be empty here if no name yielded a shown field; the blank line is then left
    // out.
    if (found.removesOthers)
        found.example += QString(found.example.isEmpty() ? "" : "\n\n") +
                         "All their other tags and their covers will be removed.";
    return found;
}

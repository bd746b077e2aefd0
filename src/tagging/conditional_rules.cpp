/*
 * Runs the user's conditional rules on a song's tags. The text is parsed into pairs of statements,
 * and each pair is tested and carried out before the next, so a later condition sees the fields
 * that an earlier action changed. The same parser also yields the naming patterns of the SET
 * actions, without needing any tags.
 */
#include "tagging/conditional_rules.h"

#include "naming/pattern.h"
#include "naming/variables.h"
#include "tagging/field_rules.h"

namespace
{

// Parses a line such as "SET comment=[genre]".
struct Statement {
    explicit Statement(XStr line)
    {
        Keyword = SplitOffAtCharacter(line, L' ');
        Field = SplitOffAtCharacter(line, L'=');
        Value = std::move(line);
    }
    bool IsComplete() const { return !Keyword.IsEmpty() && !Field.IsEmpty(); }
    bool Is(const wchar_t *keyword) const { return Keyword.Equals(keyword, true); }

    XStr Keyword;
    XStr Field;
    XStr Value;
};

struct Rule {
    Statement Condition;
    Statement Action;
};

std::vector<Rule> ParseRules(const XStr &text)
{
    XStrList lines;
    SplitTextLines(text, lines);
    std::vector<Rule> rules;
    // A condition on the last line has no partner and is ignored.
    for (size_t i = 0; i + 1 < lines.Count(); ++i) {
        if (lines[i].IsEmpty())
            continue;
        Rule rule{Statement(lines[i]), Statement(lines[i + 1])};
        // Both lines are used up even if the pair is incomplete, so a bad pair doesn't shift those
        // after it.
        ++i;
        if (rule.Condition.IsComplete() && rule.Action.IsComplete())
            rules.push_back(std::move(rule));
    }
    return rules;
}

bool Holds(const Statement &condition, const NTag &tags)
{
    const XStr value = GetFieldValue(tags, condition.Field);
    if (!condition.Is(L"if") && !condition.Is(L"IFCONTAINS"))
        return false;
    // "if genre=" holds when genre has no text. IFCONTAINS without a text ends here too and tests
    // the same.
    if (condition.Value.IsEmpty())
        return value.IsEmpty();
    if (condition.Value.Equals(L"[anyvalue]", true) && !value.IsEmpty())
        return true;
    return condition.Is(L"if") ? value.Equals(condition.Value, true) : value.Contains(condition.Value, true);
}

void Perform(const Statement &action, NTag &tags, const XStr &source)
{
    if (!action.Is(L"SET"))
        return;
    // Built anew for each action, since an earlier SET may have changed fields that this pattern
    // names.
    NTag variables = NamingVariablesFromTags(tags);
    NamingAddSourceFileVariables(variables, source);
    const XStr value = ExpandNamingPattern(action.Value, variables);
    if (value.IsEmpty())
        DeleteFields(tags, {action.Field.c_str()});
    else
        ReplaceField(tags, action.Field, value);
}

}   // namespace

void ApplyConditionalRules(NTag &tags, const XStr &rules, const XStr &source)
{
    for (const Rule &rule : ParseRules(rules))
        if (Holds(rule.Condition, tags))
            Perform(rule.Action, tags, source);
}

XStrList PatternsInRules(const XStr &rules)
{
    XStrList patterns;
    for (const Rule &rule : ParseRules(rules))
        if (rule.Action.Is(L"SET"))
            patterns.Add(rule.Action.Value);
    return patterns;
}

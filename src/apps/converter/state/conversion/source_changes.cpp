#include "apps/converter/state/conversion/source_changes.h"

#include "core/text/options.h"
#include "engine/module_lookup.h"
#include "engine/properties.h"
#include "ui/models/text.h"

// The tasks that change or move the files themselves.
static const struct {
    std::wstring_view encoder;
    const char *statement;
    const char *action;
} Tasks[] = {
    {L"[Arrange Audio]", "[Arrange Audio] will move %1.", "Move Files"},
    {L"[ID Tag Update]", "[ID Tag Update] will change the tags of %1.", "Change Tags"},
    {L"[Tag From Filename]", "[Tag From Filename] will change the tags of %1.", "Change Tags"},
};

std::vector<SourceChange> findSourceChanges(const ZKTProfile &profile, bool inAnyFolder)
{
    std::vector<SourceChange> changes;
    for (const ZKTMultiEncEntry &output : profile.multiEncoders()) {
        const QXEncoderDesc *const encoder = output.encoderDesc();
        if (!encoder)
            continue;
        for (const auto &task : Tasks)
            if (encoder->name == task.encoder)
                changes.push_back({output.encoderArgsV2.strArgs, task.statement, task.action});
        if (encoder->ignoresEffects)
            continue;
        for (const ChainEffect &effect : output.dspEffects) {
            if (GetEffectProperty(effect, Property::DeletesSource))
                changes.push_back({effect.Options,
                                   XListElementValue(effect.Options).Contains(L"recycle")
                                       ? "\"" + toQ(effect.Path) + "\" will move %1 to the trash."
                                       : "\"" + toQ(effect.Path) + "\" will delete %1.",
                                   "Convert and Delete"});
            else if ((inAnyFolder || !output.fileNaming.isSameFolder()) &&
                     GetEffectProperty(effect, Property::MovesFilesAtEnd))
                changes.push_back(
                    {effect.Options,
                     "\"" + toQ(effect.Path) + "\" will move pictures and the like out of the folders of %1.",
                     "Convert and Move"});
        }
    }
    return changes;
}

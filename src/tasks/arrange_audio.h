#pragma once

#include "core/files/placement.h"
#include "engine/bases/effect.h"
#include "naming/common_spelling.h"
#include "tasks/tag_only.h"

inline constexpr wchar_t DefaultArrangement[] =
    L"[artist]/[artist] - [album] - [IFMULTI][disc]-[][track] - [title]";

// "[Arrange Audio]": moves the source file to the path that a naming pattern ("naming") gives it below a
// folder ("root"). A file without the tags that the pattern uses stays where it is. Options also move the
// pictures of its old folder ("extablumart") and remove folders that are empty afterwards
// ("rmvemptyfolders").
class clEncoder_ArrangeAudio : public clEncoder_TagOnly
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &conversion) override;

private:
    bool MoveInBatch(const STQxEncoderFluid &conversion, XStr target, const XStr &root) const;

    CommonSpelling spelling_;
};

// "_ArrangeAudio": moves the files at the end of a batch, except those whose new names are taken, and the
// rest of their albums. Some new names belong to other files of the batch, which are moved first.
class clDSP_ArrangeAudio : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
};

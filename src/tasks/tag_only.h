#pragma once

#include "engine/bases/encoder.h"

// The base of the tasks that work on the source file itself. All is done when the conversion begins; no audio
// is decoded for them.
class clEncoder_TagOnly : public clEncoder
{
protected:
    static constexpr std::wstring_view TagOnlyFlags[] = {
        Property::SendRawUnCompressed, Property::DisableSameFolder, Property::DisableConvertToFolder};

    const EncoderDescription &Describe() const override
    {
        static constexpr EncoderDescription about = {.Extension = L".IGNORE", .Flags = TagOnlyFlags};
        return about;
    }
    bool Encode(XAudioBlock &, STQxAudioBlock &) override { return true; }
    bool End(STQxEncoderFluid &) override { return true; }
};

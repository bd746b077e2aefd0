#pragma once

#include "engine/bases/encoder.h"

// The base class of tasks that process the source file itself. They do all their work in Begin, and no audio
// is decoded for them.
class clEncoder_TagOnly : public clEncoder
{
protected:
    static constexpr std::wstring_view TagOnlyFlags[] = {
        Property::SendRawUnCompressed, Property::DisableSameFolder, Property::DisableConvertToFolder};

    const EncoderDescription &Describe() const override
    {
        static constexpr EncoderDescription about = {.Extension = NoFileExtension, .Flags = TagOnlyFlags};
        return about;
    }
    bool Encode(XAudioBlock &, STQxAudioBlock &) override { return true; }
    bool End(STQxEncoderFluid &) override { return true; }
};

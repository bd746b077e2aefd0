#pragma once

#include "core/files/file.h"
#include "tags/tag.h"
#include "tasks/tag_only.h"

// "[Audio Info]": describes the source file in the report of the batch, as text or, with "tab", as a row of a
// table. With "extensive" the report lists all properties and tags, too.
class clEncoder_AudioInfo : public clEncoder_TagOnly
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &conversion) override;

private:
    XStr MakeSection(const STQxEncoderFluid &conversion) const;
    bool WriteSection(XFile &report, const STQxEncoderFluid &conversion) const;
    bool WriteRow(XFile &report, const STQxEncoderFluid &conversion) const;

    NTag properties_;
    NTag tags_;
};

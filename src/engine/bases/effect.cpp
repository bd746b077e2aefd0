/*
 * Answers the property queries of an effect from its virtual functions, stores the channel limits
 * announced to it, and hands a changed format on to the modules behind it.
 */
#include "engine/bases/effect.h"

bool clDSP::Get(std::wstring_view name, STModuleValue &value)
{
    StdReportDebug(name, report_, "Get");
    if (name == Property::PlannedOutputs && value.Data) {
        PlanOutputs(XListElementValue(value.Text1), *static_cast<STPlannedOutputs *>(value.Data));
        return true;
    }
    // False can mean an unknown property as well as an effect that isn't live.
    return name == Property::IsLive && IsLive(XListElementValue(value.Text1));
}

bool clDSP::Set(std::wstring_view name, STModuleValue &value)
{
    StdReportDebug(name, report_, "Set");
    if (name != Property::EncodedChannels)
        return false;
    minChannels_ = static_cast<uint16_t>(value.InValue);
    maxChannels_ = static_cast<uint16_t>(value.OutValue);
    return true;
}

bool clDSP::Fail(std::wstring_view message, const char *function) const
{
    StdReportError(message, report_, function);
    return false;
}

bool clDSP::FailFor(const XStr &file, std::wstring_view message) const
{
    StdReportError(message, report_.About(file));
    return false;
}

void clDSP::SetOutputFormat(STQxEncoderFluid &conversion, const XWaveFormat &format)
{
    // The copy leaves the caller's structure unchanged. From here on the conversion points into
    // this object, which has to exist as long as that pointer is used.
    info_ = *conversion.Info;
    format.CopyToExtensible(info_.WFXEx);
    conversion.Info = &info_;
}

#pragma once

#include "core/files/files.h"
#include "effects/bases/file_action.h"
#include "effects/bases/output_files.h"
#include "engine/join_list.h"

// "Preserve Source Attributes": gives each output the access and modification times of its source.
class clDSP_PreserveSourceAttributes : public FileAction
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::KeepsSourceTimes || FileAction::Get(name, value);
    }
    // The times are read at the start, because the output may replace its source.
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &) override
    {
        const XStr source = FirstSourceFile(conversion.Source);
        hasTimes_ = source.Length() >= 4 && GetFileTimes(source, times_);
        return true;
    }
    bool AfterConversion(STQxEncoderFluid &conversion) override
    {
        if (hasTimes_ && IsRealOutput(conversion.Destination) &&
            !SetFileTimes(conversion.Destination, times_) && !conversion.Error)
            StdReportInfo(L"Could not preserve the times of '" + conversion.Destination + L"' : " +
                              GetLastErrorText(),
                          report_);
        return true;
    }

private:
    FileTimes times_ = {};
    bool hasTimes_ = false;
};

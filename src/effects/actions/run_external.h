#pragma once

#include "core/process/child_process.h"
#include "core/threads/events.h"
#include "effects/bases/file_action.h"

// "Run External": runs the program "prog" with the command line "cli" through the shell, and waits for it.
// "when" is 0 to run it after each file, 1 after the batch, and 2 before each file. For files, the command
// line is a naming pattern.
class clDSP_RunExternal : public FileAction
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) override;
    bool AfterConversion(STQxEncoderFluid &conversion) override;

private:
    enum When { AfterFile, AfterBatch, BeforeFile };
    bool RunIfDue(When now, const STQxEncoderFluid *conversion) const;
    void WaitFor(XWorkerProcess &command) const;

    XEvent quit_;
    XListElementValue options_;
};

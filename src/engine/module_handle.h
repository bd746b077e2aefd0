#pragma once

#include "core/exceptions.h"
#include "engine/module_tables.h"

// Owns one instance of a module. Without an instance, all functions return false. If a module throws, the
// exception is reported as an error line, and the function returns false.
template <class Contract>
class ModuleHandle
{
public:
    bool Create(const STNStdReport &report)
    {
        report_ = report;
        module_.reset();
        try {
            if (record_)
                module_ = record_->Create(report);
        } catch (const std::exception &error) {
            StdReportError(XStr::FromUTF8(error.what()), report, "Create");
        }
        return IsCreated();
    }
    void Destroy() { module_.reset(); }
    bool IsCreated() const { return module_ != nullptr; }
    XStr GetName() const { return record_ ? record_->Name : L""; }

    bool Get(std::wstring_view name, STModuleValue &value) { return Call("Get", &Module::Get, name, value); }
    bool Set(std::wstring_view name, STModuleValue &value) { return Call("Set", &Module::Set, name, value); }
    // For properties whose argument is a text, or that have none.
    bool Set(std::wstring_view name, XStr text = {})
    {
        STModuleValue value;
        value.Text1 = std::move(text);
        return Set(name, value);
    }
    // For flags. Some depend on the module's option string.
    bool Has(std::wstring_view name, XStr options = {})
    {
        STModuleValue value;
        value.Text1 = std::move(options);
        return Get(name, value);
    }
    // For properties that return one text. Empty if the module doesn't have the property.
    XStr GetText(std::wstring_view name)
    {
        STModuleValue value;
        return Get(name, value) ? value.Text1 : XStr();
    }

protected:
    template <class Class, class... Parameters, class... Arguments>
    bool Call(const char *entry, bool (Class::*method)(Parameters...), Arguments &&...arguments)
    {
        if (!module_)
            return false;
        try {
            return (module_.get()->*method)(std::forward<Arguments>(arguments)...);
        } catch (const KL::user_abort &) {   // cancelled by the user, which is no error
        } catch (const std::exception &error) {
            StdReportError(XStr::FromUTF8(error.what()), report_, entry);
        }
        return false;
    }
    void Choose(const ModuleRecord<Contract> *record)
    {
        Destroy();
        record_ = record;
    }

private:
    const ModuleRecord<Contract> *record_ = nullptr;
    STNStdReport report_;
    std::unique_ptr<Contract> module_;
};

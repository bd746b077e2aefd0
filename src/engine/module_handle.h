#pragma once

#include "engine/module_tables.h"

// Owns one instance of a module. Every call goes through Call: without an instance it answers false, and an
// exception that a module lets out becomes an error line and false.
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
    // For properties that take a text, or nothing.
    bool Set(std::wstring_view name, XStr text = {})
    {
        STModuleValue value;
        value.Text1 = std::move(text);
        return Set(name, value);
    }
    // For questions that take the module's option string and answer yes or no.
    bool Asks(std::wstring_view name, XStr options = {})
    {
        STModuleValue value;
        value.Text1 = std::move(options);
        return Get(name, value);
    }
    // For questions that are answered by one text; empty when there is no answer.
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

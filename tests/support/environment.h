/*
 * Sets or removes a variable on construction and restores its earlier state on destruction,
 * including its absence.
 */
#pragma once

#include <cstdlib>
#include <optional>
#include <string>

// Changes an environment variable while the object exists. Null removes the variable.
class EnvironmentChange
{
public:
    EnvironmentChange(const char *name, const char *value) : name_(name)
    {
        // The old value is copied, because setenv may invalidate the pointer from getenv.
        if (const char *const old = getenv(name))
            old_ = old;
        Set(value);
    }
    ~EnvironmentChange() { Set(old_ ? old_->c_str() : nullptr); }
    EnvironmentChange(const EnvironmentChange &) = delete;
    EnvironmentChange &operator=(const EnvironmentChange &) = delete;

private:
    void Set(const char *value) { value ? setenv(name_, value, 1) : unsetenv(name_); }

    // Not copied, so the string must outlive the object.
    const char *name_;
    std::optional<std::string> old_;
};

#pragma once

#include "core/text/text.h"

#include <memory>
#include <optional>
#include <variant>
#include <vector>

class XFile;

// JSON documents as a tree of values. Copies are deep. A lookup without a result, or with a result of another
// type, returns an empty value. Lookups can therefore be chained without checks.
namespace XJSON
{

class Object;
class Array;

enum class Type { Object, Array, String, Number, Boolean, Null };
enum Form { Compact = 0, Indented = 1, AsciiOnly = 2 };   // Indented and AsciiOnly can be combined

class AnyType
{
public:
    AnyType() = default;   // null
    AnyType(XStr text) : value_(std::move(text)) {}
    AnyType(const wchar_t *text) : value_(XStr(text)) {}
    template <class Number>
    requires std::is_arithmetic_v<Number> AnyType(Number number)
    {
        if constexpr (std::is_same_v<Number, bool>)
            value_ = number;
        else
            value_ = static_cast<double>(number);
    }
    AnyType(Object object);
    AnyType(Array array);

    Type GetType() const { return static_cast<Type>(value_.index()); }
    XStr ToString(int form = Compact) const;

    const Object &AsObject() const;
    const Array &AsArray() const;
    const XStr &AsString() const;
    double AsNumber() const;
    bool AsBoolean() const;

    // Return the content for changes. A value of another type is replaced with an empty object or array.
    Object &MakeObject();
    Array &MakeArray();

private:
    // Holds the content at a fixed address, even if the list that contains the value grows.
    template <class Content>
    class Owner
    {
    public:
        Owner(Content content = {}) : content_(std::make_unique<Content>(std::move(content))) {}
        Owner(const Owner &other) : Owner(*other) {}
        Owner(Owner &&) noexcept = default;
        Owner &operator=(Owner other) noexcept
        {
            content_ = std::move(other.content_);
            return *this;
        }
        Content &operator*() const { return *content_; }

    private:
        std::unique_ptr<Content> content_;
    };

    std::variant<Owner<Object>, Owner<Array>, XStr, double, bool, std::monostate> value_{std::monostate()};
};

// A list of members in their original order. If a name occurs more than once, the first one counts.
class Object
{
public:
    struct Member {
        XStr Name;
        AnyType Value;
    };

    size_t Count() const { return members_.size(); }
    auto begin() { return members_.begin(); }
    auto end() { return members_.end(); }
    auto begin() const { return members_.begin(); }
    auto end() const { return members_.end(); }

    const AnyType &Get(std::wstring_view name) const;
    const AnyType &GetNoCase(std::wstring_view name) const;
    AnyType *Find(std::wstring_view name, bool noCase = false);   // for changes; nullptr if there is none
    const AnyType &At(int64_t index) const;
    XStr NameAt(int64_t index) const;

    AnyType &Add(XStr name, AnyType value);
    Object &AddObject(XStr name);
    Array &AddArray(XStr name);
    void SetAt(int64_t index, AnyType value);
    void Remove(std::wstring_view name);   // all members with that name
    void RemoveAt(int64_t index) { members_.erase(members_.begin() + index); }

private:
    std::vector<Member> members_;
};

class Array
{
public:
    size_t Count() const { return values_.size(); }
    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }

    const AnyType &At(int64_t index) const;
    AnyType &Add(AnyType value);
    Object &AddObject();

private:
    std::vector<AnyType> values_;
};

// Parses one value at the start of the text and ignores the rest. Returns nothing if the text is not valid
// JSON or has more than 200 nested levels.
std::optional<AnyType> Parse(std::wstring_view text);

std::optional<AnyType> ReadOpenFile(XFile &file, int64_t maxBytes);
std::optional<AnyType> ReadFile(std::wstring_view path, int64_t maxBytes);
bool WriteOpenFile(XFile &file, const AnyType &root);
// Replaces the whole file, or leaves it unchanged on failure.
bool WriteFile(std::wstring_view path, const AnyType &root, int newFileMode = 0666);

}   // namespace XJSON

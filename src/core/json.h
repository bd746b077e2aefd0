#pragma once

#include "core/text/text.h"

#include <memory>
#include <optional>
#include <variant>
#include <vector>

class XFile;

// JSON documents as trees of values. A copy is a deep copy. Lookups that find nothing, or something of
// another kind, answer with an empty value, so that they can be chained without a test in between.
namespace XJSON
{

class Object;
class Array;

enum class Type { Object, Array, String, Number, Boolean, Null };
enum Form { Compact = 0, Indented = 1, AsciiOnly = 2 };   // the last two can be combined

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

    // What the value holds, to be changed; another kind gives way to an empty one.
    Object &MakeObject();
    Array &MakeArray();

private:
    // Keeps its place when the list around it grows.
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

// Members in their order. A name may stand more than once; the first wins.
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
    AnyType *Find(std::wstring_view name, bool noCase = false);   // to be changed; nullptr when there is none
    const AnyType &At(int64_t index) const;
    XStr NameAt(int64_t index) const;

    AnyType &Add(XStr name, AnyType value);
    Object &AddObject(XStr name);
    Array &AddArray(XStr name);
    void SetAt(int64_t index, AnyType value);
    void Remove(std::wstring_view name);   // every member of that name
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

// One value from the start of the text; what follows it does not matter. Nothing when the text is no JSON or
// is nested more than 200 levels deep.
std::optional<AnyType> Parse(std::wstring_view text);

std::optional<AnyType> ReadOpenFile(XFile &file, int64_t maxBytes);
std::optional<AnyType> ReadFile(std::wstring_view path, int64_t maxBytes);
bool WriteOpenFile(XFile &file, const AnyType &root);
// Replaces the file as a whole, or leaves it as it was.
bool WriteFile(std::wstring_view path, const AnyType &root, int newFileMode = 0666);

}   // namespace XJSON

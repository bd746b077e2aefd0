/*
 * Gives access to a tree of JSON values and moves it between files and memory. Lookups that find
 * nothing, or content of another type, end in shared empty constants, so a chain of calls keeps
 * going and yields a neutral value. Changes go through methods that return references or pointers
 * into the tree. Files are read whole as UTF-8 and then parsed; trees are written as indented
 * UTF-8 text.
 */
#include "core/json.h"

#include "core/files/file.h"
#include "core/text/string_list.h"

#include <algorithm>
#include <cmath>

namespace XJSON
{

namespace
{

const AnyType Null;

// With three values, the indexes 0 to 2 give an element, while -1 and 3 give nullptr.
template <class Values>
const auto *ElementAt(const Values &values, int64_t index)
{
    return index >= 0 && static_cast<size_t>(index) < values.size() ? &values[static_cast<size_t>(index)]
                                                                    : nullptr;
}

}   // namespace

AnyType::AnyType(Object object) : value_(Owner<Object>(std::move(object))) {}
AnyType::AnyType(Array array) : value_(Owner<Array>(std::move(array))) {}

const Object &AnyType::AsObject() const
{
    // Static, because the caller gets a reference that must outlive the call.
    static const Object empty;
    const auto *object = std::get_if<Owner<Object>>(&value_);
    return object ? **object : empty;
}

const Array &AnyType::AsArray() const
{
    static const Array empty;
    const auto *array = std::get_if<Owner<Array>>(&value_);
    return array ? **array : empty;
}

const XStr &AnyType::AsString() const
{
    static const XStr empty;
    const auto *text = std::get_if<XStr>(&value_);
    return text ? *text : empty;
}

double AnyType::AsNumber() const
{
    const auto *number = std::get_if<double>(&value_);
    return number ? *number : 0;
}

bool AnyType::AsBoolean() const
{
    const auto *boolean = std::get_if<bool>(&value_);
    return boolean && *boolean;
}

Object &AnyType::MakeObject()
{
    // GetType() is the index of the variant, so after this step std::get finds the right
    // alternative and cannot throw. Content that already has the type is kept.
    if (GetType() != Type::Object)
        value_ = Owner<Object>();
    return *std::get<Owner<Object>>(value_);
}

Array &AnyType::MakeArray()
{
    if (GetType() != Type::Array)
        value_ = Owner<Array>();
    return *std::get<Owner<Array>>(value_);
}

AnyType *Object::Find(std::wstring_view name, bool noCase)
{
    // Scans from the front, so the first of several equal names wins and the cost grows with the
    // number of members.
    const auto found = std::ranges::find_if(
        members_, [&](const Member &member) { return member.Name.Equals(name, noCase); });
    return found == members_.end() ? nullptr : &found->Value;
}

const AnyType &Object::Get(std::wstring_view name) const
{
    // Find() changes nothing itself; the cast lets const lookups share it, and the result is const
    // again.
    const AnyType *value = const_cast<Object *>(this)->Find(name);
    return value ? *value : Null;
}

const AnyType &Object::GetNoCase(std::wstring_view name) const
{
    const AnyType *value = const_cast<Object *>(this)->Find(name, true);
    return value ? *value : Null;
}

const AnyType &Object::At(int64_t index) const
{
    const Member *member = ElementAt(members_, index);
    return member ? member->Value : Null;
}

XStr Object::NameAt(int64_t index) const
{
    const Member *member = ElementAt(members_, index);
    return member ? member->Name : XStr();
}

AnyType &Object::Add(XStr name, AnyType value)
{
    // The returned reference lasts only until members are added or removed, as the vector may move
    // its elements.
    members_.push_back({std::move(name), std::move(value)});
    return members_.back().Value;
}

Object &Object::AddObject(XStr name)
{
    return Add(std::move(name), Object()).MakeObject();
}

Array &Object::AddArray(XStr name)
{
    return Add(std::move(name), Array()).MakeArray();
}

void Object::SetAt(int64_t index, AnyType value)
{
    if (ElementAt(members_, index))
        members_[static_cast<size_t>(index)].Value = std::move(value);
}

void Object::Remove(std::wstring_view name)
{
    // The predicate holds its own XStr, since the passed view may point into a name that is moved
    // or erased here.
    std::erase_if(members_, [name = XStr(name)](const Member &member) { return member.Name == name; });
}

const AnyType &Array::At(int64_t index) const
{
    const AnyType *value = ElementAt(values_, index);
    return value ? *value : Null;
}

AnyType &Array::Add(AnyType value)
{
    return values_.emplace_back(std::move(value));
}

Object &Array::AddObject()
{
    return Add(Object()).MakeObject();
}

std::optional<AnyType> ReadOpenFile(XFile &file, int64_t maxBytes)
{
    bool failed = false;
    const int64_t size = file.GetSize(&failed);
    // A file of exactly maxBytes is accepted. The check precedes the allocation, so a huge file
    // costs no memory.
    if (failed || size > maxBytes)
        return {};
    std::string text(static_cast<size_t>(size), '\0');
    // A short read, for example because the file shrank after GetSize(), counts as a failure.
    if (file.Read(text.data(), text.size(), XFile::Where::Start) != text.size())
        return {};
    return Parse(XStr::FromUTF8(text));
}

std::optional<AnyType> ReadFile(std::wstring_view path, int64_t maxBytes)
{
    XFile file;
    if (!file.OpenRead(path))
        return {};
    return ReadOpenFile(file, maxBytes);
}

bool WriteOpenFile(XFile &file, const AnyType &root)
{
    const std::string text = root.ToString(Indented).ToUTF8();
    return file.Write(text.data(), text.size());
}

bool WriteFile(std::wstring_view path, const AnyType &root, int newFileMode)
{
    const std::string text = root.ToString(Indented).ToUTF8();
    return XFile::WriteFileAtomic(path, text.data(), text.size(), newFileMode);
}

}   // namespace XJSON

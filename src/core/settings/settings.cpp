#include "core/settings/settings.h"

#include "core/settings/default_settings.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <mutex>
#include <utility>

using XJSON::AnyType;
using XJSON::Object;
using XJSON::Type;

namespace
{

std::mutex rootMutex;   // guards defaultHive and defaultKey
XStr defaultHive = L"UNSPEC";
XStr defaultKey;

thread_local XRegistryTransaction *current = nullptr;
thread_local std::shared_ptr<const AnyType> snapshot;

bool Store(const std::vector<SettingsChange> &changes)
{
    const bool stored = ChangeSettings(changes);
    if (snapshot)
        snapshot = ReadSettings();
    return stored;
}

// The path of a key: the hive, then the names of the keys.
using Address = XStrList;

Address MakeAddress(const wchar_t *hive, const wchar_t *key)
{
    const std::lock_guard lock(rootMutex);
    std::wstring_view path = key ? std::wstring_view(key) : defaultKey.Text();
    path.remove_prefix(std::min(path.find_first_not_of(L'\\'), path.size()));
    path = path.substr(0, path.find_last_not_of(L'\\') + 1);
    Address address;
    address.Add(hive ? XStr(hive) : defaultHive);
    if (!path.empty())
        address.Append(XStrList(path, L"\\"));
    return address;
}

// A value and a subkey of the same key can have the same name.
auto FindMember(auto &key, std::wstring_view name, bool subkey)
{
    return std::find_if(key.begin(), key.end(), [&](const Object::Member &member) {
        return (member.Value.GetType() == Type::Object) == subkey && member.Name.Equals(name, true);
    });
}

const Object *FindKey(const Object &root, const Address &address)
{
    const Object *key = &root;
    for (const XStr &name : address) {
        const auto found = FindMember(*key, name, true);
        if (found == key->end())
            return nullptr;
        key = &found->Value.AsObject();
    }
    return key;
}

Object &MakeKey(Object &root, const Address &address)
{
    Object *key = &root;
    for (const XStr &name : address) {
        const auto found = FindMember(*key, name, true);
        key = found == key->end() ? &key->AddObject(name) : &found->Value.MakeObject();
    }
    return *key;
}

AnyType ReadValue(const Object &root, std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    const Object *parent = FindKey(root, MakeAddress(hive, key));
    if (!parent)
        return {};
    const auto found = FindMember(*parent, name, false);
    return found == parent->end() ? AnyType() : found->Value;
}

// Adds a value or subkey, or replaces the existing one.
void Put(Object &key, const XStr &name, const AnyType &value)
{
    const auto found = FindMember(key, name, value.GetType() == Type::Object);
    if (found == key.end())
        key.Add(name, value);
    else
        found->Value = value;
}

SettingsChange SetValue(AnyType value, std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    return [value = std::move(value), name = XStr(name), address = MakeAddress(hive, key)](Object &root) {
        Put(MakeKey(root, address), name, value);
        return true;
    };
}

SettingsChange Remove(std::wstring_view name, bool subkey, const wchar_t *hive, const wchar_t *key)
{
    return [name = XStr(name), subkey, address = MakeAddress(hive, key)](Object &root) {
        if (!FindKey(root, address))
            return false;
        Object &parent = MakeKey(root, address);
        const auto found = FindMember(parent, name, subkey);
        if (found == parent.end())
            return false;
        parent.RemoveAt(found - parent.begin());
        return true;
    };
}

bool IsObject(const AnyType &value)
{
    return value.GetType() == Type::Object;
}

// Makes the changes between two versions of a key in a third one. Returns whether there were any.
bool ApplyDifferences(Object &key, const Object &before, const Object &after)
{
    bool isChanged = false;
    for (const Object::Member &member : before)
        if (FindMember(after, member.Name, IsObject(member.Value)) == after.end())
            if (const auto found = FindMember(key, member.Name, IsObject(member.Value)); found != key.end()) {
                key.RemoveAt(found - key.begin());
                isChanged = true;
            }
    for (const Object::Member &member : after) {
        const auto old = FindMember(before, member.Name, IsObject(member.Value));
        if (old != before.end() && old->Value.ToString() == member.Value.ToString())
            continue;
        isChanged = true;
        const auto present = FindMember(key, member.Name, IsObject(member.Value));
        // A key that is new here may exist in the third version.
        if (present != key.end() && IsObject(member.Value))
            ApplyDifferences(present->Value.MakeObject(),
                             old != before.end() ? old->Value.AsObject() : Object(), member.Value.AsObject());
        else
            Put(key, member.Name, member.Value);
    }
    return isChanged;
}

AnyType ToArray(const XStrList &list)
{
    XJSON::Array array;
    for (const XStr &text : list)
        array.Add(text);
    return array;
}

}   // namespace

void XRegistry::SetDefaultRoot(const wchar_t *hive, std::wstring_view key)
{
    const std::lock_guard lock(rootMutex);
    defaultHive = hive;
    defaultKey = XStr(key);
}

void XRegistry::SetFileLocation(std::wstring_view path, bool overwrite)
{
    setenv("DUDADE_XREGISTRY_LOCATION", PathToOS(path).c_str(), overwrite);
}

XRegistryTransaction *XRegistry::CurrentTransaction()
{
    return current;
}

// Returns the settings including the pending changes of this thread's transaction.
std::shared_ptr<const AnyType> XRegistry::ReadTree()
{
    const std::shared_ptr<const AnyType> stored = snapshot ? snapshot : ReadSettings();
    return current ? current->ApplyTo(*stored) : stored;
}

AnyType XRegistry::GetValue(std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    return ReadValue(ReadTree()->AsObject(), name, hive, key);
}

int32_t XRegistry::GetDWORD(std::wstring_view name, const wchar_t *hive, const wchar_t *key, bool *missing)
{
    const AnyType value = GetValue(name, hive, key);
    if (missing)
        *missing = value.GetType() != Type::Number;
    const double number = value.AsNumber();
    return std::abs(number) < 0x1p63 ? static_cast<int32_t>(static_cast<int64_t>(number)) : 0;
}

XStr XRegistry::GetString(std::wstring_view name, const wchar_t *hive, const wchar_t *key, bool *missing)
{
    const AnyType value = GetValue(name, hive, key);
    if (missing)
        *missing = value.GetType() != Type::String;
    return value.AsString();
}

bool XRegistry::GetBinary(std::wstring_view name, XMem &out, const wchar_t *hive, const wchar_t *key)
{
    const AnyType value = GetValue(name, hive, key);
    std::string bytes;
    if (value.GetType() != Type::String || !Base64Decode(value.AsString().ToUTF8(), bytes))
        return false;
    out.assign(bytes.begin(), bytes.end());
    return true;
}

bool XRegistry::GetStringList(XStrList &out, std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    const AnyType value = GetValue(name, hive, key);
    if (value.GetType() != Type::Array)
        return false;
    out.Clear();
    for (const AnyType &text : value.AsArray())
        out.Add(text.AsString());
    return true;
}

bool XRegistry::ValueExists(std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    return GetValue(name, hive, key).GetType() != Type::Null;
}

static bool ListMembers(const AnyType &tree, const Address &address, bool subkeys, XStrList &out)
{
    out.Clear();
    const Object *key = FindKey(tree.AsObject(), address);
    if (!key)
        return false;
    for (const Object::Member &member : *key)
        if ((member.Value.GetType() == Type::Object) == subkeys)
            out.Add(member.Name);
    return true;
}

bool XRegistry::EnumerateSubkeys(const wchar_t *hive, const wchar_t *key, XStrList &out)
{
    out.Clear();
    return !current && ListMembers(*ReadTree(), MakeAddress(hive, key), true, out);
}

bool XRegistry::EnumerateValues(const wchar_t *hive, const wchar_t *key, XStrList &out)
{
    return ListMembers(*ReadTree(), MakeAddress(hive, key), false, out);
}

bool XRegistry::Change(SettingsChange change)
{
    if (!current)
        return Store({std::move(change)});
    current->changes_.push_back(std::move(change));
    return true;
}

bool XRegistry::SetDWORD(uint32_t value, std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    return Change(SetValue(value, name, hive, key));
}

bool XRegistry::SetString(std::wstring_view value, std::wstring_view name, const wchar_t *hive,
                          const wchar_t *key)
{
    return Change(SetValue(XStr(value), name, hive, key));
}

bool XRegistry::SetStringList(const XStrList &list, std::wstring_view name, const wchar_t *hive,
                              const wchar_t *key)
{
    return Change(SetValue(ToArray(list), name, hive, key));
}

bool XRegistry::DeleteValue(std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    return Change(Remove(name, false, hive, key));
}

bool XRegistry::DeleteKey(const wchar_t *hive, const wchar_t *key, std::wstring_view subkey)
{
    return Change(Remove(subkey, true, hive, key));
}

uint32_t XRegistry::Increment(std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    uint32_t number = 0;
    const bool kept = Store({[&](Object &root) {
        const double last = ReadValue(root, name, hive, key).AsNumber();
        number = last >= 0 && last < UINT32_MAX ? static_cast<uint32_t>(last) + 1 : 1;
        return SetValue(number, name, hive, key)(root);
    }});
    return kept ? number : 0;
}

XRegistrySnapshot::XRegistrySnapshot() : own_(!snapshot)
{
    if (own_)
        snapshot = ReadSettings();
}

XRegistrySnapshot::XRegistrySnapshot(std::shared_ptr<const AnyType> settings)
    : own_(true), previous_(std::exchange(snapshot, std::move(settings)))
{
}

XRegistrySnapshot::~XRegistrySnapshot()
{
    if (own_)
        snapshot = std::move(previous_);
}

static std::shared_ptr<const AnyType> MakeEmptySettings()
{
    const auto nothing = std::make_shared<AnyType>();
    nothing->MakeObject();
    return nothing;
}

XRegistryDefaults::XRegistryDefaults() : XRegistrySnapshot(MakeEmptySettings()) {}

XRegistryTransaction::XRegistryTransaction() : previous_(std::exchange(current, this)) {}

XRegistryTransaction::~XRegistryTransaction()
{
    current = previous_;
}

void XRegistryTransaction::SetDWORD(uint32_t value, std::wstring_view name, const wchar_t *hive,
                                    const wchar_t *key)
{
    changes_.push_back(SetValue(value, name, hive, key));
}

void XRegistryTransaction::SetString(std::wstring_view value, std::wstring_view name, const wchar_t *hive,
                                     const wchar_t *key)
{
    changes_.push_back(SetValue(XStr(value), name, hive, key));
}

void XRegistryTransaction::SetStringList(const XStrList &list, std::wstring_view name, const wchar_t *hive,
                                         const wchar_t *key)
{
    changes_.push_back(SetValue(ToArray(list), name, hive, key));
}

void XRegistryTransaction::SetBinary(std::wstring_view name, const void *bytes, size_t length,
                                     const wchar_t *hive, const wchar_t *key)
{
    changes_.push_back(SetValue(XStr::FromUTF8(Base64Encode(bytes, length)), name, hive, key));
}

void XRegistryTransaction::DeleteValue(std::wstring_view name, const wchar_t *hive, const wchar_t *key)
{
    changes_.push_back(Remove(name, false, hive, key));
}

void XRegistryTransaction::DeleteKey(const wchar_t *hive, const wchar_t *key, std::wstring_view subkey)
{
    changes_.push_back(Remove(subkey, true, hive, key));
}

void XRegistryTransaction::CopyKey(const wchar_t *hive, std::wstring_view sourceKey,
                                   std::wstring_view destinationKey, const wchar_t *destinationHive)
{
    const Address source = MakeAddress(hive, XStr(sourceKey).c_str());
    Address parent = MakeAddress(destinationHive ? destinationHive : hive, XStr(destinationKey).c_str());
    const XStr name = parent[parent.Count() - 1];
    parent.RemoveAt(parent.Count() - 1);
    changes_.push_back([source, parent, name](Object &root) {
        const Object *const key = FindKey(root, source);
        if (!key)
            return false;
        const AnyType copy = *key;   // a copy, since the destination may be inside the source
        Put(MakeKey(root, parent), name, copy);
        return true;
    });
}

void XRegistryTransaction::AddEdits(const AnyType &earlier, const AnyType &edited)
{
    changes_.push_back([earlier, edited](Object &root) {
        return ApplyDifferences(root, earlier.AsObject(), edited.AsObject());
    });
}

std::shared_ptr<const AnyType> XRegistryTransaction::ApplyTo(const AnyType &settings) const
{
    const auto changed = std::make_shared<AnyType>(settings);
    for (const SettingsChange &change : changes_)
        change(changed->MakeObject());
    return changed;
}

bool XRegistryTransaction::Commit()
{
    if (changes_.empty())
        return true;
    if (!Store(changes_))
        return false;
    changes_.clear();
    return true;
}

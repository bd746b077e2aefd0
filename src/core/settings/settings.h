#pragma once

#include "core/memory.h"
#include "core/settings/settings_file.h"
#include "core/text/string_list.h"

#include <optional>

class XRegistryTransaction;

// The settings of all processes of an application: a tree of keys in one JSON file. Names are compared
// without regard to the case. A missing hive or key argument means the default one; the names in a key are
// parted by backslashes. Writing answers whether the change is on the disk (or queued in the thread's
// transaction).
class XRegistry
{
public:
    static void SetDefaultRoot(const wchar_t *hive, std::wstring_view key);
    // Child processes inherit it. Before any thread is started.
    static void SetFileLocation(std::wstring_view path, bool overwrite);
    static XStr GetStoreFilePath() { return GetSettingsPath(); }

    // Missing is set, too, when the value is of another kind.
    static int32_t GetDWORD(std::wstring_view name, const wchar_t *hive = nullptr,
                            const wchar_t *key = nullptr, bool *missing = nullptr);
    static XStr GetString(std::wstring_view name, const wchar_t *hive = nullptr, const wchar_t *key = nullptr,
                          bool *missing = nullptr);
    static bool GetBinary(std::wstring_view name, XMem &out, const wchar_t *hive = nullptr,
                          const wchar_t *key = nullptr);
    static bool GetStringList(XStrList &out, std::wstring_view name, const wchar_t *hive = nullptr,
                              const wchar_t *key = nullptr);
    static bool ValueExists(std::wstring_view name, const wchar_t *hive = nullptr,
                            const wchar_t *key = nullptr);
    // False when there is no such key. Subkeys are not listed while the thread has a transaction.
    static bool EnumerateSubkeys(const wchar_t *hive, const wchar_t *key, XStrList &out);
    static bool EnumerateValues(const wchar_t *hive, const wchar_t *key, XStrList &out);

    static bool SetDWORD(uint32_t value, std::wstring_view name, const wchar_t *hive = nullptr,
                         const wchar_t *key = nullptr);
    static bool SetString(std::wstring_view value, std::wstring_view name, const wchar_t *hive = nullptr,
                          const wchar_t *key = nullptr);
    static bool SetStringList(const XStrList &list, std::wstring_view name, const wchar_t *hive = nullptr,
                              const wchar_t *key = nullptr);
    static bool DeleteValue(std::wstring_view name, const wchar_t *hive = nullptr,
                            const wchar_t *key = nullptr);
    static bool DeleteKey(const wchar_t *hive, const wchar_t *key, std::wstring_view subkey);
    // Adds one to a number and gives the new one, which no other call gets, in whatever process. At once,
    // also inside a transaction. 0 when it could not be kept.
    static uint32_t Increment(std::wstring_view name, const wchar_t *hive = nullptr,
                              const wchar_t *key = nullptr);
    static XRegistryTransaction *CurrentTransaction();

private:
    static std::shared_ptr<const XJSON::AnyType> ReadTree();
    static XJSON::AnyType GetValue(std::wstring_view name, const wchar_t *hive, const wchar_t *key);
    static bool Change(SettingsChange change);
};

// Collects the changes of one thread and writes them in one step. The thread's own reading sees them at once.
// Nested ones know nothing of each other. What is not committed is dropped.
class XRegistryTransaction
{
public:
    XRegistryTransaction();
    ~XRegistryTransaction();
    XRegistryTransaction(const XRegistryTransaction &) = delete;
    XRegistryTransaction &operator=(const XRegistryTransaction &) = delete;

    void SetDWORD(uint32_t value, std::wstring_view name, const wchar_t *hive = nullptr,
                  const wchar_t *key = nullptr);
    void SetString(std::wstring_view value, std::wstring_view name, const wchar_t *hive = nullptr,
                   const wchar_t *key = nullptr);
    void SetStringList(const XStrList &list, std::wstring_view name, const wchar_t *hive = nullptr,
                       const wchar_t *key = nullptr);
    void SetBinary(std::wstring_view name, const void *bytes, size_t length, const wchar_t *hive = nullptr,
                   const wchar_t *key = nullptr);
    void DeleteValue(std::wstring_view name, const wchar_t *hive = nullptr, const wchar_t *key = nullptr);
    void DeleteKey(const wchar_t *hive, const wchar_t *key, std::wstring_view subkey);
    void CopyKey(const wchar_t *hive, std::wstring_view sourceKey, std::wstring_view destinationKey,
                 const wchar_t *destinationHive = nullptr);
    // Keeps what it could not write, so that it can be tried again.
    bool Commit();

private:
    friend class XRegistry;
    std::vector<SettingsChange> changes_;
    XRegistryTransaction *previous_;
};

// Joins the thread's transaction, which then does the writing; opens one when there is none.
class XRegistryTransactionWeak
{
public:
    XRegistryTransactionWeak()
    {
        if (!XRegistry::CurrentTransaction())
            own_.emplace();
    }
    bool Commit() { return !own_ || own_->Commit(); }

private:
    std::optional<XRegistryTransaction> own_;
};

// For many reads in a row: while one lives, its thread reads the settings as they were at its start, or after
// its own last change.
class XRegistrySnapshot
{
public:
    XRegistrySnapshot();
    ~XRegistrySnapshot();
    XRegistrySnapshot(const XRegistrySnapshot &) = delete;
    XRegistrySnapshot &operator=(const XRegistrySnapshot &) = delete;

private:
    bool own_;   // false inside another one
};

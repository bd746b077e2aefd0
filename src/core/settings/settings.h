#pragma once

#include "core/memory.h"
#include "core/settings/settings_file.h"
#include "core/text/string_list.h"

#include <optional>

class XRegistryTransaction;

// The settings, which all processes of an application share: a tree of keys in a JSON file. Names ignore
// case, and backslashes separate the names of keys. Null for hive or key stands for the default one.
// Functions that write return whether the change was saved to the disk, or added to the thread's
// transaction.
class XRegistry
{
public:
    static void SetDefaultRoot(const wchar_t *hive, std::wstring_view key);
    // Call this before any thread is started. Child processes inherit the location.
    static void SetFileLocation(std::wstring_view path, bool overwrite);
    static XStr GetStoreFilePath() { return GetSettingsPath(); }

    // Sets missing also if the value has another type.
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
    // Returns false if the key doesn't exist. During a transaction of the thread, subkeys are not listed.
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
    // Increments a number and returns the new value. No other call in any process gets the same value. The
    // change is saved immediately, also during a transaction. Returns 0 if it can't be saved.
    static uint32_t Increment(std::wstring_view name, const wchar_t *hive = nullptr,
                              const wchar_t *key = nullptr);
    static XRegistryTransaction *CurrentTransaction();

private:
    static std::shared_ptr<const XJSON::AnyType> ReadTree();
    static XJSON::AnyType GetValue(std::wstring_view name, const wchar_t *hive, const wchar_t *key);
    static bool Change(SettingsChange change);
};

// Collects the changes of one thread and saves them in one step. The thread itself reads the changed values
// at once. Nested transactions are independent of each other. Changes are discarded unless Commit is called.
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
    // Adds the differences between two states of the settings. Other values are left out, since another
    // window may have changed them meanwhile.
    void AddEdits(const XJSON::AnyType &earlier, const XJSON::AnyType &edited);
    // Returns the settings with the changes of this transaction.
    std::shared_ptr<const XJSON::AnyType> ApplyTo(const XJSON::AnyType &settings) const;
    // If saving fails, the changes are kept, and Commit can be called again.
    [[nodiscard]] bool Commit();

private:
    friend class XRegistry;
    std::vector<SettingsChange> changes_;
    XRegistryTransaction *previous_;
};

// Adds changes to the thread's current transaction, which saves them; starts one if there is none.
class XRegistryTransactionWeak
{
public:
    XRegistryTransactionWeak()
    {
        if (!XRegistry::CurrentTransaction())
            own_.emplace();
    }
    [[nodiscard]] bool Commit() { return !own_ || own_->Commit(); }

private:
    std::optional<XRegistryTransaction> own_;
};

// Speeds up reading many settings. During the lifetime of this object, the thread sees the settings as they
// were when it was created or when the thread last changed them.
class XRegistrySnapshot
{
public:
    XRegistrySnapshot();
    // The thread sees these settings instead of the stored ones.
    explicit XRegistrySnapshot(std::shared_ptr<const XJSON::AnyType> settings);
    ~XRegistrySnapshot();
    XRegistrySnapshot(const XRegistrySnapshot &) = delete;
    XRegistrySnapshot &operator=(const XRegistrySnapshot &) = delete;

private:
    bool own_;   // false if another snapshot of this thread exists
    std::shared_ptr<const XJSON::AnyType> previous_;
};

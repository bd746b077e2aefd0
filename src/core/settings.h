#pragma once

#include "core/memory.h"
#include "core/string_list.h"

#include <memory>

class XRegistryTransaction;

// The settings of all processes of an application: a tree of keys in one JSON file. Names are compared
// without regard to the case. A missing key argument means the default key. Writing answers whether the
// change is on the disk (or queued in the thread's transaction).
class XRegistry
{
public:
    static void SetDefaultRoot(const wchar_t *hive, std::wstring_view key);
    static void SetFileLocation(std::wstring_view path, bool overwrite);
    static XStr GetStoreFilePath();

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
    static XRegistryTransaction *CurrentTransaction();
};

// Collects the changes of one thread and writes them in one step. Nested ones know nothing of each other.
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

    struct Impl;

private:
    friend class XRegistry;
    std::unique_ptr<Impl> impl_;
};

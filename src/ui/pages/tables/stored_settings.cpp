/*
 * Loads and stores a page's values, one registry value per field. Setting works out the name, key
 * and type for a field, and translates between the stored form and the field's value. Writing
 * first reads the present state through readSettings and then touches only what differs.
 */
#include "ui/pages/tables/stored_settings.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"

namespace
{

class Setting
{
public:
    Setting(const Field &field, const XStr &pageKey) : field_(field), name_(field.id), key_(pageKey)
    {
        // Positions count from 1, so 0 means no backslash. In "Tagging\FLACRating" it is at 8:
        // Left(7) gives the key "Tagging" and Mid(9) the name. The page's own key is then ignored.
        if (const int64_t backslash = name_.ReverseFindChar(L'\\')) {
            key_ = BuildSettingsKeyPath(L"\\" + name_.Left(backslash - 1));
            name_ = name_.Mid(backslash + 1);
        }
    }

    Value read() const
    {
        bool missing = false;
        const Value stored = isText() ? Value(XRegistry::GetString(name_, nullptr, key(), &missing))
                                      : Value(XRegistry::GetDWORD(name_, nullptr, key(), &missing));
        // The initial value is already in the field's terms, so it must not go through the
        // inversion below.
        if (missing)
            return field_.kind == FieldKind::Check ? Value(field_.initial.isOn()) : field_.initial;
        if (field_.storedAs == StoredAs::Flag || field_.storedAs == StoredAs::InvertedFlag)
            return stored.isOn() == (field_.storedAs == StoredAs::Flag);
        return field_.valueForStored(stored);
    }

    bool write(const Value &value) const
    {
        if (isText())
            return XRegistry::SetString(value.text(), name_, nullptr, key());
        // An InvertedFlag that is on is stored as 0, which read() turns back into on.
        const int64_t number = field_.storedAs == StoredAs::InvertedFlag ? !value.isOn() : value.integer();
        return XRegistry::SetDWORD(static_cast<uint32_t>(number), name_, nullptr, key());
    }

private:
    bool isText() const { return field_.storedAs == StoredAs::Text || field_.storedAs == StoredAs::FlagName; }
    const wchar_t *key() const { return key_.IsEmpty() ? nullptr : key_.c_str(); }

    const Field &field_;
    XStr name_;
    XStr key_;
};

}   // namespace

Values readSettings(const PageTable &table, const XStr &key)
{
    const XRegistrySnapshot snapshot;
    Values values = table.initialValues();
    for (const Field &field : table.fields)
        if (field.storedAs != StoredAs::None)
            values.set(field.id, Setting(field, key).read());
    return values;
}

bool writeSettings(const PageTable &table, const Values &values, const XStr &key)
{
    const Values stored = readSettings(table, key);
    XRegistryTransactionWeak transaction;
    // A missing value reads as the initial one, so a field left at its initial value stays
    // missing. A failed write returns before the commit.
    for (const Field &field : table.fields)
        if (field.storedAs != StoredAs::None && values[field.id] != stored[field.id] &&
            !Setting(field, key).write(values[field.id]))
            return false;
    return transaction.Commit();
}

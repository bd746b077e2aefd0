#pragma once

#include <QMap>
#include <QObject>
#include <QStringList>

#include <memory>
#include <optional>

class TagTableModel;
class ZKTAutoComplete;

// Online suggestions for artists and albums. Each list is fetched once, and one at a time.
class OnlineSuggestions : public QObject
{
    Q_OBJECT

public:
    using QObject::QObject;
    ~OnlineSuggestions() override;

    static bool areOfferedFor(const QString &field);
    // For what is being typed into the value of a row. Nothing when there are none, or none yet.
    std::optional<QStringList> matches(const TagTableModel &table, int row, const QString &typed);

Q_SIGNALS:
    void arrived();   // ask again

private:
    void fetch(const QString &key, const QString &field, const QString &match);

    QMap<QString, QStringList> cache_;
    std::shared_ptr<ZKTAutoComplete> reader_;
    QString readerKey_;
};

#pragma once

#include <QMap>
#include <QObject>
#include <QStringList>

#include <memory>
#include <optional>

class TagTableModel;
class ZKTAutoComplete;

// Returns the names that contain each word of the text, whatever their case and accents.
QStringList namesWithWords(QStringList names, const QString &text);

// Gets suggestions for artists and albums online. Each list is fetched only once, and only one at a time.
class OnlineSuggestions : public QObject
{
    Q_OBJECT

public:
    using QObject::QObject;
    ~OnlineSuggestions() override;

    static bool areOfferedFor(const QString &field);
    // Returns suggestions for the text that the user types into a row's value, or nothing if there are none
    // yet.
    std::optional<QStringList> matches(const TagTableModel &table, int row, const QString &typed);

Q_SIGNALS:
    void suggestionsReady();   // call matches() again

private:
    void fetch(const QString &key, const QString &field, const QString &match);

    QMap<QString, QStringList> cache_;
    std::shared_ptr<ZKTAutoComplete> reader_;
    QString readerKey_;
};

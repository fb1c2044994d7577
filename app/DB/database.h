#pragma once

#include <QVariantList>

#include <functional>

// The application's one database, "default.realm" in the data folder. Any thread may call; each has
// its own connection. While the file can't be opened, queries give nothing and writes are dropped.
namespace db {

// What follows is for this folder, which holds all SQL. Failures are logged.

// Opens the file for the first time. One that is damaged or another user's is set aside, and a new
// one takes over what can be read of it.
void setUp();

// Values are bound to the statement's question marks. A null text equals nothing.
QList<QVariantList> select(const QString& statement, const QVariantList& values = {});
bool write(const QString& statement, const QVariantList& values);
// Fills the table's first columns: a later version of the program may have added others. Takes the
// place of a row with the same primary key.
bool insert(const QString& table, const QVariantList& values);
// Keeps all writes of the function if it returns true, and none otherwise.
bool transaction(const std::function<bool()>& writes);

// Of a selected value; a null stays null.
QString text(const QVariant& value);

}  // namespace db

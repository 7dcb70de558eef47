#pragma once

// How values of scripts become those of SQL, and rows what scripts get.

#include <vector>

#include "io/sqlite.h"
#include "runtime/op.h"

namespace quillmere {

/// Whether SQL has a value for this one. All others are stored as their text, which is the caller's task.
bool is_storable(Value value);
sqlite::Result<> bind(const Agent& agent, sqlite::Statement& statement, std::size_t index, Value value);

/// The rows of one run as plain objects. A repeated name gets the value of the last column that has it.
class RowObjects {
public:
    explicit RowObjects(bool bigints) : bigints_(bigints) {}
    ThrowOr<> row(Agent& agent, const sqlite::Statement& row);
    Value changes(Agent& agent, std::int64_t changes, std::int64_t last_insert_rowid) const;

private:
    ThrowOr<> value_of(Agent& agent, const sqlite::Field& field) const;
    Value integer(Agent& agent, std::int64_t number) const;

    bool bigints_;  // every INTEGER becomes a BigInt
    std::vector<quor::PropertyKey> keys_;
};

/// The same as JSON texts, in which a BLOB is only its length, and an infinite number "inf".
class RowTexts {
public:
    explicit RowTexts(bool) {}
    ThrowOr<> row(Agent& agent, const sqlite::Statement& row);
    ThrowOr<> changes(Agent& agent, std::int64_t changes, std::int64_t last_insert_rowid) const;

private:
    struct Column {
        std::string name;
        std::size_t index;
    };
    std::vector<Column> columns_;
};

}

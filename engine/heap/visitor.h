#pragma once

#include "engine/heap/index.h"
#include "engine/heap/slots.h"

namespace quor {

// How a record lists its handles: one function, which serves the marker, the compactor and the clearing of weak
// handles.
//
//     void for_each_handle(auto&& visit) { visit(description), visit(prototype); }
//
//     visit(x)              a Word, Value, PropertyKey ... or an Index: keeps its target alive
//     visit.weak(x)         becomes word 0 when nothing else keeps its target alive
//     visit.pair(key, value)  an entry of a WeakMap: the value lives while its key does; a dead entry becomes two words
//     0 visit.slots(s, count) a slot array that the record owns, with its first `count` values visit.table(stale) sets
//     `stale` when objects moved: tables that hash objects by their number are rebuilt at the next use
//
// A record may also have `void after_collection(Agent&)`, which runs when everything has its final place.

/// For roots and for the runtime's records, which are visited through virtual functions.
class HandleVisitor {
public:
    virtual void word(Word& word) = 0;

    void operator()(Word& handle) { word(handle); }
    template <class Record>
    void operator()(Index<Record>& index) {
        Word handle = index.word();
        word(handle);
        index = Index<Record>(handle);
    }

protected:
    ~HandleVisitor() = default;
};

}

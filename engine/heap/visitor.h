#pragma once

#include "engine/heap/index.h"
#include "engine/heap/slots.h"

namespace quor {

// How a record lists its handles: one function, which serves the marker, the compactor and the clearing of weak
// handles.
//
//     void for_each_handle(auto&& visit) { visit(backing_object), visit(target), visit.slots(arguments); }
//
//     visit(x)                a Word, Value, PropertyKey ... or an Index: keeps its target alive
//     visit.weak(x)           becomes word 0 when nothing else keeps its target alive
//     visit.pair(key, value)  an entry of a WeakMap: the value lives while its key does; a dead one becomes two words 0
//     visit.slots(s)          a slot array that the record owns, with all its values
//     visit.slots(s, end)     the same, but only the values before `end`
//     visit.environment(s)    the slots of an environment, which closures share
//     visit.table(stale)      sets `stale` when records moved: what is hashed by their numbers is hashed again
//
// And for one kind of record each:
//
//     visit.text(string)      a string's text in the slot store, and its interned twin, which is held weakly
//     visit.sites(code)       what instructions remember of shapes and functions: forgotten when one of those dies
//
// A record may also have
//
//     std::size_t owned_bytes() const;  // memory beside the heap: the more of it, the sooner the next collection
//     void after_collection(Agent&);    // runs when everything has its final place
//
// Several threads mark at once. So `for_each_handle` writes only what a visitor makes it write, takes no lock, touches
// nothing `thread_local`; only roots belong to the engine's thread. Dead strings without a block are not reset.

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

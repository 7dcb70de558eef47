// 25.5.1 JSON.parse
//
// The reader hands over what it finds, and values are made at once. Values that wait for their array or object stand on
// one list. An object has no record before its end: until then it is a shape and its values. Like records follow each
// other in most texts, so each object expects the keys of the last one that was equally deep, and only compares texts.

#include "engine/builtins/json/json.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/array.h"
#include "engine/objects/operations.h"
#include "engine/values/convert.h"
#include "support/json.h"

namespace quor {

namespace {

class ValueBuilder {
public:
    explicit ValueBuilder(Agent& agent) : agent_(agent), heap_(agent.heap) { values_.reserve(64); }
    Value result() const { return values_[0]; }

    bool begin_object() {
        if (expected_.size() <= open_.size()) expected_.push_back(agent_.realm().object_shape);
        return begin(expected_[open_.size()]);
    }
    bool begin_array() {
        if (expected_.size() <= open_.size()) expected_.push_back(agent_.realm().object_shape);
        return begin({});
    }
    void end_array() {
        const Container array = open_.back();
        open_.pop_back();
        finish(array, create_array(agent_, std::span(values_).subspan(array.start)));
    }
    void end_object() {
        if (open_.back().waiting) place_waiting();
        Container object = open_.back();
        open_.pop_back();
        if (!object.record) {
            cut_shape(object);
            expected_[open_.size()] = object.shape;
            object.record = make_record(object);
        }
        finish(object, Object(object.record.word()));
    }

    void key(std::string_view name) {
        Container& object = open_.back();
        if (object.waiting) place_waiting();
        if (!object.record) {
            const ObjectShape& shape = heap_[object.shape];
            if (object.keys < shape.length && is_text(heap_[shape.keys].keys[object.keys], name)) {
                ++object.keys;
                return;
            }
            cut_shape(object);
        }
        add_key(object, to_key(heap_, name));
    }

    void string(std::string_view text) { values_.push_back(make_string(agent_, text)); }
    void integer(std::int64_t value) { values_.push_back(Value::integer(value)); }
    void number(double value) { values_.push_back(make_number(heap_, value)); }
    void boolean(bool value) { values_.push_back(quor::boolean(value)); }
    void null() { values_.push_back(quor::null); }

private:
    static constexpr std::size_t deepest = 1'000'000;

    struct Container {
        std::uint32_t start = 0;  // of its values
        std::uint32_t keys = 0;   // so many keys of the shape were seen; the others are expected
        Index<ObjectShape> shape;
        Index<ObjectRecord> record;  // of an object with too many keys for shared shapes
        PropertyKey waiting;         // the next value doesn't go behind the others, but to this key
    };

    bool begin(Index<ObjectShape> shape) {
        if (open_.size() == deepest) return false;
        open_.push_back({.start = static_cast<std::uint32_t>(values_.size()), .shape = shape});
        return true;
    }
    void finish(const Container& container, Value value) {
        values_.resize(container.start);
        values_.push_back(value);
    }

    bool is_text(PropertyKey key, std::string_view text) const {
        if (!key.is_string()) return false;
        const String string(key);
        return text_of(heap_, string) == text;
    }
    /// Forgets the keys that were expected but didn't come.
    void cut_shape(Container& object) {
        while (heap_[object.shape].length > object.keys) object.shape = heap_[object.shape].parent;
    }
    void add_key(Container& object, PropertyKey key) {
        if (object.record || position_of(heap_, object.shape, key)) {
            object.waiting = key;
        } else if (object.keys == dictionary_keys) {
            object.record = make_record(object);
            values_.resize(object.start);
            object.waiting = key;
        } else {
            object.shape = child_shape(agent_, object.shape, key, AllAttributes);
            ++object.keys;
        }
    }
    /// The last value belongs to a key that is there already, or to one of the record's.
    void place_waiting() {
        Container& object = open_.back();
        const Value value = values_.back();
        values_.pop_back();
        const PropertyKey key = std::exchange(object.waiting, {});
        if (!object.record) {
            values_[object.start + *position_of(heap_, object.shape, key)] = value;
        } else {
            put_property(agent_, object.record, key, value);
        }
    }
    Index<ObjectRecord> make_record(const Container& object) {
        const Index<ObjectRecord> record = make_object(agent_, object.shape);
        if (object.keys) std::copy_n(&values_[object.start], object.keys, heap_.slots[heap_[record].slots]);
        return record;
    }

    Agent& agent_;
    Heap& heap_;
    std::vector<Value> values_;
    std::vector<Container> open_;
    std::vector<Index<ObjectShape>> expected_;  // by depth: the shape of the last object there
};

/// 25.5.1.1 InternalizeJSONProperty ( holder, name, reviver )
ThrowOr<> InternalizeJSONProperty(Agent& agent, Object holder_, PropertyKey name_, const Scoped<Value>& reviver,
                                  Gc gc) {
    TRY(agent.check_stack());
    const Scoped holder(agent, holder_);
    const Scoped name(agent, name_);
    const Scoped value(agent, TRY(Get(agent, *holder, *name, gc)));
    if (value->is_object()) {
        const Scoped object(agent, Object(*value));
        const auto revive = [&](PropertyKey key_) -> ThrowOr<void> {
            const Scoped key(agent, key_);
            const Value element = TRY(InternalizeJSONProperty(agent, *object, *key, reviver, gc));
            if (element.is_undefined()) {
                TRY(delete_property(agent, *object, *key, gc));
            } else {
                TRY(CreateDataProperty(agent, *object, *key, element, gc));
            }
            return {};
        };
        if (TRY(IsArray(agent, *object))) {
            const double length = TRY(LengthOfArrayLike(agent, *object, gc));
            for (std::int64_t i = 0; i < length; ++i) TRY(revive(PropertyKey::integer(i)));
        } else {
            const ScopedList keys(agent, TRY(EnumerableOwnProperties(agent, *object, PropertyPart::Key, gc)));
            for (std::size_t i = 0; i < keys.size(); ++i) TRY(revive(to_key(agent.heap, String(keys[i]))));
        }
    }
    return Call(agent, *reviver, *holder, {key_text(agent, *name), *value}, gc);
}

/// 25.5.1 JSON.parse ( text [ , reviver ] )
ThrowOr<> parse(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String text = TRY(ToString(agent, arguments[0], gc));
    const Value value = TRY(parse_json(agent, text_of(agent, text)));
    if (!is_callable(agent, arguments[1])) return value;
    const Scoped reviver(agent, arguments[1]);
    return InternalizeJSONProperty(agent, create_object(agent, {{"", value}}), "", reviver, gc);
}

constexpr BuiltinProperty properties[] = {
    {"parse", 2, parse},
    {"stringify", 3, json_stringify},
    tag("JSON"),
};

}

ThrowOr<> parse_json(Agent& agent, std::string_view text) {
    ValueBuilder builder(agent);
    quillmere::JsonReader reader(text, builder);
    if (reader.read()) return builder.result();
    if (reader.error().description.empty()) return agent.throw_stack_overflow();
    return agent.throw_error(ErrorType::SyntaxError, describe(reader.error(), text));
}

const BuiltinObject builtins::json{Intrinsic::JSON, properties};

}

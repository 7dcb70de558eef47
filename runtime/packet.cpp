// A packet is the row of a value's words, in the order in which one meets them. Most words mean the same in every heap:
// small numbers, short texts, `undefined`. Those that name a record are followed by what it holds:
//
//     String, Number     the bytes of a text, padded; the double
//     Array              its elements, whose number stands in the upper half
//     Shape              the keys of the objects that follow; their number stands there. Then the first such object
//     Object             the values of its keys. The upper half has the number of their Shape
//     ArrayBuffer        the upper half has its place in Packet::buffers; SharedArrayBuffer likewise
//     Int8Array ...      offset, length, and the buffer
//     Date               the double
//     Map, Set           their keys and values; the upper half has how many entries there are
//     Environment        an object that was met before, by its number

#include "runtime/packet.h"

#include <memory>

#include "engine/execution/agent.h"
#include "engine/objects/array.h"
#include "engine/objects/collection.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"
#include "engine/values/hash.h"
#include "engine/values/string.h"

namespace quillmere {

using namespace quor;

namespace {

constexpr Tag known_object = Tag::Environment;

bool is_view(Value value) { return value.is_typed_array() || value.tag() == Tag::DataView; }

class Packer {
public:
    Packer(Agent& agent, const std::function<bool(Value)>& given) : agent_(agent), heap_(agent.heap), given_(given) {}

    /// False: it isn't plain data.
    bool write(Value value) {
        if (!value.is_record()) return add(value);
        if (value.is_string()) return write_text(String(value));
        if (value.tag() == Tag::Number)
            return add(Word(Tag::Number, 0)) && add(std::bit_cast<std::uint64_t>(number_of(heap_, value)));
        if (!value.is_object() || __builtin_frame_address(0) < agent_.native_stack_limit) return false;
        const auto number = static_cast<std::uint32_t>(objects_.size());
        const std::uint32_t known =
            known_.find_or_insert(mix(value.bits()), number, [&](std::uint32_t at) { return objects_[at] == value; });
        if (known != number) return add(Word(known_object, known));
        objects_.push_back(value);
        switch (value.tag()) {
            case Tag::Object: return write_object(Index<ObjectRecord>(value));
            case Tag::Array: return write_array(heap_[Index<ArrayHeapData>(value)]);
            case Tag::ArrayBuffer:
            case Tag::SharedArrayBuffer: return write_buffer(value);
            case Tag::Date: {
                const DateHeapData& date = heap_[Index<DateHeapData>(value)];
                return !date.backing_object && add(Word(Tag::Date, 0)) && add(std::bit_cast<std::uint64_t>(date.time));
            }
            case Tag::Map:
                return write_entries(value, heap_[Index<MapHeapData>(value)],
                                     [&](const MapEntry& entry) { return write(entry.key) && write(entry.value); });
            case Tag::Set:
                return write_entries(value, heap_[Index<SetHeapData>(value)],
                                     [&](const SetEntry& entry) { return write(entry.key); });
            default: return is_view(value) && write_view(value);
        }
    }

    Packet packet;

private:
    /// The slots of a shape that are copied.
    struct Layout {
        std::uint32_t number;
        std::vector<std::uint32_t> slots;
    };

    bool add(std::uint64_t bits) { return packet.words.push_back(bits), true; }
    bool add(Word word) { return add(word.bits()); }

    bool write_text(String string) {
        const std::string_view text = text_of(heap_, string);
        add(Word(Tag::String, static_cast<std::uint32_t>(text.size())));
        const std::size_t at = packet.words.size();
        packet.words.resize(at + (text.size() + 7) / 8);
        std::memcpy(&packet.words[at], text.data(), text.size());
        return true;
    }

    bool write_object(Index<ObjectRecord> object) {
        const std::uint32_t shape = heap_[object].shape.number();
        if (shape != last_shape_) {
            last_layout_ = find_layout(heap_[object].shape);
            last_shape_ = last_layout_ ? shape : 0;
        }
        if (!last_layout_) return false;
        const Layout& layout = *last_layout_;
        add(Word(Tag::Object, layout.number));
        const Value* const slots = heap_.slots[heap_[object].slots];
        return std::ranges::all_of(layout.slots, [&](std::uint32_t slot) { return write(slots[slot]); });
    }
    /// Writes the keys of a shape that is new. Null: its objects aren't plain data.
    const Layout* find_layout(Index<ObjectShape> index) {
        const auto [place, is_new] = layouts_.try_emplace(index.number());
        Layout& layout = place->second;
        if (!is_new) return &layout;
        const ObjectShape& shape = heap_[index];
        const Value prototype = shape.prototype;
        if (prototype && prototype != agent_.realm()[Intrinsic::ObjectPrototype]) return nullptr;
        layout.number = static_cast<std::uint32_t>(layouts_.size()) - 1;
        const std::size_t start = packet.words.size();
        add(0);
        for (std::uint32_t slot = 0; slot < shape.length; ++slot) {
            const PropertyKey key = heap_[shape.keys].keys[slot];
            const std::uint8_t attributes = heap_[shape.keys].attributes[slot];
            if (!key || key.is_symbol() || !(attributes & Enumerable)) continue;
            if (key.is_private() || attributes & IsAccessor) return nullptr;
            write(key.value());
            layout.slots.push_back(slot);
        }
        packet.words[start] = Word(Tag::Shape, static_cast<std::uint32_t>(layout.slots.size())).bits();
        return &layout;
    }

    bool write_array(const ArrayHeapData& array) {
        if (array.dictionary || array.stored != array.length) return false;
        add(Word(Tag::Array, array.length));
        return std::all_of(array.elements, array.elements + array.stored,
                           [&](Value element) { return element && write(element); });
    }

    bool write_entries(Value value, const auto& collection, auto&& write_entry) {
        if (collection.backing_object) return false;
        add(Word(value.tag(), collection.table.live));
        return std::ranges::all_of(collection.table.entries,
                                   [&](const auto& entry) { return !entry.key || write_entry(entry); });
    }

    bool write_buffer(Value value) {
        const BufferHeapData& buffer = heap_[Index<BufferHeapData>(value)];
        const bool shared = value.tag() == Tag::SharedArrayBuffer;
        if (!buffer.block || (buffer.resizable && !shared)) return false;
        add(Word(value.tag(), static_cast<std::uint32_t>(packet.buffers.size())));
        packet.buffers.push_back(
            {shared || given_(value) ? buffer.block : copy(*buffer.block.get()), buffer.resizable});
        return true;
    }
    BlockPointer copy(Block& block) {
        const std::uint64_t length = block.length;
        heap_.demand(length);
        BlockPointer copy = BlockPointer::allocate(length, length, false);
        if (!copy) throw std::bad_alloc();
        copy->secret = block.secret;
        std::memcpy(copy->data(), block.data(), length);
        return copy;
    }

    bool write_view(Value value) {
        const ViewHeapData& view = heap_[Index<ViewHeapData>(value)];
        const BufferHeapData& buffer = heap_[view.buffer];
        if (!buffer.block || buffer.resizable) return false;
        add(Word(value.tag(), 0)), add(view.offset), add(view.length);
        return write(Value(buffer.block->shared ? Tag::SharedArrayBuffer : Tag::ArrayBuffer, view.buffer.number()));
    }

    Agent& agent_;
    Heap& heap_;
    const std::function<bool(Value)>& given_;
    HashIndex known_;
    std::vector<Value> objects_;  // in the order in which they are met
    std::unordered_map<std::uint32_t, Layout> layouts_;
    std::uint32_t last_shape_ = 0;
    const Layout* last_layout_ = nullptr;
};

class Reader {
public:
    Reader(Agent& agent, const Packet& packet) : agent_(agent), heap_(agent.heap), packet_(packet) {}

    ThrowOr<> read() {
        const Value value = Value::from_bits(next());
        switch (value.tag()) {
            case Tag::String: {
                const std::string_view text(reinterpret_cast<const char*>(&packet_.words[at_]), value.index());
                at_ += (text.size() + 7) / 8;
                return make_string(agent_, text);
            }
            case Tag::Number: return make_number(heap_, std::bit_cast<double>(next()));
            case known_object: return objects_[value.index()];
            case Tag::Array: return read_array(value.index());
            case Tag::Shape: read_layout(value.index()); return read();
            case Tag::Object: return read_object(*layouts_[value.index()]);
            case Tag::ArrayBuffer:
            case Tag::SharedArrayBuffer: {
                const Packet::Buffer& buffer = packet_.buffers[value.index()];
                return remember(create_buffer(agent_, buffer.block, buffer.growable));
            }
            case Tag::Date: return remember(Object(heap_.make(DateHeapData{{}, std::bit_cast<double>(next())}).word()));
            case Tag::Map: return read_map(value.index());
            case Tag::Set: return read_set(value.index());
            default: return is_view(value) ? read_view(value.tag()) : value;
        }
    }

private:
    struct Layout {
        std::vector<PropertyKey> keys;
        Index<ObjectShape> shape;  // 0: of objects with so many keys, each has its own
    };

    std::uint64_t next() { return packet_.words[at_++]; }
    Object remember(Object object) { return objects_.push_back(object), object; }

    ThrowOr<> read_array(std::uint32_t length) {
        TRY(agent_.check_stack());
        const Object array = remember(create_array(agent_));
        for (std::uint32_t i = 0; i < length; ++i) push_element(agent_, array, TRY(read()));
        return array;
    }

    ThrowOr<> read_map(std::uint32_t count) {
        TRY(agent_.check_stack());
        const Object map = remember(Object(heap_.make(MapHeapData()).word()));
        for (std::uint32_t i = 0; i < count; ++i) {
            const Value key = TRY(read()), value = TRY(read());
            OrderedTable<MapEntry>& table = heap_.edit(Index<MapHeapData>(map)).table;
            table.entries[table.find_or_insert(heap_, key)].value = value;
        }
        return map;
    }
    ThrowOr<> read_set(std::uint32_t count) {
        TRY(agent_.check_stack());
        const Object set = remember(Object(heap_.make(SetHeapData()).word()));
        for (std::uint32_t i = 0; i < count; ++i) {
            const Value key = TRY(read());
            heap_.edit(Index<SetHeapData>(set)).table.find_or_insert(heap_, key);
        }
        return set;
    }

    void read_layout(std::uint32_t count) {
        Layout layout;
        for (std::uint32_t i = 0; i < count; ++i) {
            const Value key = MUST(read());
            layout.keys.push_back(key.is_string() ? to_key(heap_, String(key)) : PropertyKey(key));
        }
        if (count < dictionary_keys) {
            layout.shape = agent_.realm().object_shape;
            for (const PropertyKey key : layout.keys)
                layout.shape = child_shape(agent_, layout.shape, key, AllAttributes);
        }
        layouts_.push_back(std::make_unique<Layout>(std::move(layout)));
    }
    ThrowOr<> read_object(const Layout& layout) {
        TRY(agent_.check_stack());
        if (!layout.shape) {
            const Object object = remember(create_object(agent_));
            for (const PropertyKey key : layout.keys)
                add_property(agent_, Index<ObjectRecord>(object), key, TRY(read()), AllAttributes);
            return object;
        }
        const Index<ObjectRecord> record = make_object(agent_, layout.shape);
        const Object object = remember(Object(record.word()));
        Value* const slots = heap_.slots[heap_[record].slots];
        for (std::size_t i = 0; i < layout.keys.size(); ++i) slots[i] = TRY(read());
        return object;
    }

    ThrowOr<> read_view(Tag tag) {
        const std::size_t place = objects_.size();
        objects_.emplace_back();
        ViewHeapData view;
        view.offset = next(), view.length = next();
        view.buffer = Index<BufferHeapData>(MUST(read()));
        return objects_[place] = Object(tag, heap_.make(view).number());
    }

    Agent& agent_;
    Heap& heap_;
    const Packet& packet_;
    std::size_t at_ = 0;
    std::vector<Object> objects_;
    std::vector<std::unique_ptr<Layout>> layouts_;
};

}

std::optional<Packet> pack(Agent& agent, Value value, const std::function<bool(Value)>& given) {
    Packer packer(agent, given);
    if (!packer.write(value)) return std::nullopt;
    return std::move(packer.packet);
}

ThrowOr<> unpack(Agent& agent, const Packet& packet) { return Reader(agent, packet).read(); }

}

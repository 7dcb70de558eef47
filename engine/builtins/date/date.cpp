// 21.4 Date Objects. Local time is UTC, so the methods for both share their code.

#include "support/date.h"

#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

using namespace quillmere;  // the operations on time values

/// 21.4.4 thisTimeValue
ThrowOr<double> this_time(Agent& agent, Value value) {
    if (value.tag() != Tag::Date) return agent.throw_type_error("this is not a Date object.");
    return agent.heap[Index<DateHeapData>(value)].time;
}

/// The time that year, month and so on give; missing ones count as the first.
ThrowOr<double> time_of_arguments(Agent& agent, Arguments arguments, Gc gc) {
    DateFields fields = {std::nan(""), 0, 1, 0, 0, 0, 0};
    for (std::uint32_t i = 0; i < std::min<std::uint32_t>(arguments.size(), 7); ++i) {
        fields[i] = TRY(ToNumber(agent, arguments[i], gc));
    }
    fields[0] = MakeFullYear(fields[0]);
    return TimeClip(time_of(fields));
}

ThrowOr<double> time_of_value(Agent& agent, Value value, Gc gc) {
    if (value.tag() == Tag::Date) return agent.heap[Index<DateHeapData>(value)].time;
    const Value primitive = TRY(ToPrimitive(agent, value, Hint::Default, gc));
    if (!primitive.is_string()) return TimeClip(TRY(ToNumber(agent, primitive, gc)));
    const String text(primitive);
    return parse_date(text_of(agent, text));
}

/// 21.4.2.1 Date ( ...values )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return make_string(agent, ToDateString(current_time()));
    const Scoped target(agent, Object(new_target));
    DateHeapData record;
    record.time = arguments.size() == 0   ? current_time()
                  : arguments.size() == 1 ? TRY(time_of_value(agent, arguments[0], gc))
                                          : TRY(time_of_arguments(agent, arguments, gc));
    const Object prototype = TRY(GetPrototypeFromConstructor(agent, *target, Intrinsic::DatePrototype, gc));
    const Object date(agent.heap.make(record).word());
    adopt_prototype(agent, date, prototype);
    return date;
}

/// 21.4.3.1 Date.now ( )
ThrowOr<> now(Agent& agent, Value, Arguments, Gc) { return make_number(agent.heap, current_time()); }

/// 21.4.3.2 Date.parse ( string )
ThrowOr<> parse(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String text = TRY(ToString(agent, arguments[0], gc));
    return make_number(agent.heap, parse_date(text_of(agent, text)));
}

/// 21.4.3.4 Date.UTC ( year [ , month ... ] )
ThrowOr<> utc(Agent& agent, Value, Arguments arguments, Gc gc) {
    return make_number(agent.heap, TRY(time_of_arguments(agent, arguments, gc)));
}

/// Fields by their place in DateFields.
enum Field { Year, Month, Date, Hours, Minutes, Seconds, Milliseconds };

template <Field field>
ThrowOr<> get(Agent& agent, Value this_value, Arguments, Gc) {
    const double time = TRY(this_time(agent, this_value));
    return time == time ? Value::integer(date_fields(time)[field]) : make_number(agent.heap, time);
}
ThrowOr<> get_day(Agent& agent, Value this_value, Arguments, Gc) {
    const double time = TRY(this_time(agent, this_value));
    return time == time ? Value::integer(WeekDay(time)) : make_number(agent.heap, time);
}
ThrowOr<> get_time(Agent& agent, Value this_value, Arguments, Gc) {
    return make_number(agent.heap, TRY(this_time(agent, this_value)));
}
ThrowOr<> get_timezone_offset(Agent& agent, Value this_value, Arguments, Gc) {
    const double time = TRY(this_time(agent, this_value));
    return time == time ? Value::integer(0) : make_number(agent.heap, time);
}

ThrowOr<> store(Agent& agent, Object date, double time) {
    agent.heap.edit(Index<DateHeapData>(date)).time = TimeClip(time);
    return make_number(agent.heap, TimeClip(time));
}

/// The setters change the fields from `first` on, at most up to `last`. The first argument counts also when it is
/// missing.
template <Field first, Field last>
ThrowOr<> set(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    double time = TRY(this_time(agent, this_value));
    const Scoped date(agent, Object(this_value));
    if (first == Year && time != time) time = 0;
    DateFields fields = date_fields(time);
    for (std::uint32_t i = 0; i == 0 || (i < arguments.size() && first + i <= last); ++i) {
        fields[first + i] = TRY(ToNumber(agent, arguments[i], gc));
    }
    if (time != time) return make_number(agent.heap, time);
    return store(agent, *date, time_of(fields));
}
ThrowOr<> set_time(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(this_time(agent, this_value));
    const Scoped date(agent, Object(this_value));
    const double time = TRY(ToNumber(agent, arguments[0], gc));
    return store(agent, *date, time);
}

template <std::string (*text)(double)>
ThrowOr<> write(Agent& agent, Value this_value, Arguments, Gc) {
    return make_string(agent, text(TRY(this_time(agent, this_value))));
}

/// 21.4.4.36 Date.prototype.toISOString ( )
ThrowOr<> to_iso_string(Agent& agent, Value this_value, Arguments, Gc) {
    const double time = TRY(this_time(agent, this_value));
    if (time != time) return agent.throw_range_error("Invalid Date");
    return make_string(agent, iso_text(time));
}

/// 21.4.4.37 Date.prototype.toJSON ( key )
ThrowOr<> to_json(Agent& agent, Value this_value, Arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const Value time = TRY(ToPrimitive(agent, *object, Hint::Number, gc));
    if (time.is_number() && !std::isfinite(number_of(agent.heap, time))) return null;
    return Invoke(agent, *object, "toISOString", {}, gc);
}

/// 21.4.4.45 Date.prototype [ %Symbol.toPrimitive% ] ( hint )
ThrowOr<> to_primitive(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error(display_text(agent, this_value) + " is not an object");
    const Value hint = arguments[0];
    if (hint == builtin("number")) return OrdinaryToPrimitive(agent, Object(this_value), Hint::Number, gc);
    if (hint == builtin("string") || hint == builtin("default"))
        return OrdinaryToPrimitive(agent, Object(this_value), Hint::String, gc);
    return agent.throw_type_error(R"(Expected 'hint' to be "string", "default", or "number", got )" +
                                  display_text(agent, hint));
}

constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::Date),
    {"getDate", 0, get<Date>},
    {"getDay", 0, get_day},
    {"getFullYear", 0, get<Year>},
    {"getHours", 0, get<Hours>},
    {"getMilliseconds", 0, get<Milliseconds>},
    {"getMinutes", 0, get<Minutes>},
    {"getMonth", 0, get<Month>},
    {"getSeconds", 0, get<Seconds>},
    {"getTime", 0, get_time},
    {"getTimezoneOffset", 0, get_timezone_offset},
    {"getUTCDate", 0, get<Date>},
    {"getUTCDay", 0, get_day},
    {"getUTCFullYear", 0, get<Year>},
    {"getUTCHours", 0, get<Hours>},
    {"getUTCMilliseconds", 0, get<Milliseconds>},
    {"getUTCMinutes", 0, get<Minutes>},
    {"getUTCMonth", 0, get<Month>},
    {"getUTCSeconds", 0, get<Seconds>},
    {"setDate", 1, set<Date, Date>},
    {"setFullYear", 3, set<Year, Date>},
    {"setHours", 4, set<Hours, Milliseconds>},
    {"setMilliseconds", 1, set<Milliseconds, Milliseconds>},
    {"setMinutes", 3, set<Minutes, Milliseconds>},
    {"setMonth", 2, set<Month, Date>},
    {"setSeconds", 2, set<Seconds, Milliseconds>},
    {"setTime", 1, set_time},
    {"setUTCDate", 1, set<Date, Date>},
    {"setUTCFullYear", 3, set<Year, Date>},
    {"setUTCHours", 4, set<Hours, Milliseconds>},
    {"setUTCMilliseconds", 1, set<Milliseconds, Milliseconds>},
    {"setUTCMinutes", 3, set<Minutes, Milliseconds>},
    {"setUTCMonth", 2, set<Month, Date>},
    {"setUTCSeconds", 2, set<Seconds, Milliseconds>},
    {"toDateString", 0, write<date_text>},
    {"toISOString", 0, to_iso_string},
    {"toJSON", 1, to_json},
    {"toLocaleDateString", 0, write<date_text>},
    {"toLocaleString", 0, write<ToDateString>},
    {"toLocaleTimeString", 0, write<time_text>},
    {"toString", 0, write<ToDateString>},
    {"toTimeString", 0, write<time_text>},
    {"toUTCString", 0, write<utc_text>, Intrinsic::DatePrototypeToUTCString},
    {"valueOf", 0, get_time},
    with_attributes({"[Symbol.toPrimitive]", 1, to_primitive}, Configurable),
};
constexpr BuiltinProperty constructor_properties[] = {
    {"now", 0, now},
    {"parse", 1, parse},
    link("prototype", Intrinsic::DatePrototype, Attributes(0)),
    {"UTC", 7, utc},
};

}

const BuiltinObject builtins::date_prototype{Intrinsic::DatePrototype, prototype_properties};
const BuiltinConstructor builtins::date{Intrinsic::Date, "Date", 7, construct, constructor_properties};

}

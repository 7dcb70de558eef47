#include "engine/values/bigint.h"

#include <gmp.h>

#include "engine/values/hash.h"
#include "engine/values/number.h"
#include "support/ascii.h"
#include "support/limbs.h"
#include "support/utf.h"

namespace quor::bigint {

static_assert(sizeof(mp_limb_t) == 8 && GMP_NAIL_BITS == 0);

namespace {

/// The limbs of a result, lowest first: zeroed slots of the heap, which take much less time than malloc().
class Limbs {
public:
    Limbs(Agent& agent, std::size_t size)
        : heap_(&agent.heap), slots_(heap_->make_slots(std::max(size, 1uz))), size_(size) {
        data_ = reinterpret_cast<std::uint64_t*>(heap_->slots[slots_]);
    }
    Limbs(Agent& agent, std::span<const std::uint64_t> limbs, std::size_t size) : Limbs(agent, size) {
        std::ranges::copy(limbs.first(std::min(limbs.size(), size)), data_);
    }
    Limbs(Limbs&& other) noexcept { *this = std::move(other); }
    Limbs& operator=(Limbs&& other) noexcept {
        std::swap(heap_, other.heap_), std::swap(slots_, other.slots_);
        std::swap(data_, other.data_), std::swap(size_, other.size_);
        return *this;
    }
    ~Limbs() {
        if (slots_.is_large()) heap_->slots.release(slots_);
    }

    std::uint64_t* data() const { return data_; }
    std::size_t size() const { return size_; }
    std::uint64_t& operator[](std::size_t i) const { return data_[i]; }
    std::uint64_t& back() const { return data_[size_ - 1]; }
    operator std::span<const std::uint64_t>() const { return {data_, size_}; }

    /// Forgets leading zeros, and all but the first `count`.
    void trim(std::size_t count = ~std::size_t{0}) {
        size_ = std::min(size_, count);
        while (size_ && !data_[size_ - 1]) --size_;
    }
    /// For the record that keeps them.
    Slots take() { return std::exchange(slots_, {}); }

private:
    Heap* heap_ = nullptr;
    Slots slots_;
    std::uint64_t* data_ = nullptr;
    std::size_t size_ = 0;
};

/// GMP takes memory to multiply and divide. Left alone it ends the process where there is none.
void* resize(void* memory, std::size_t, std::size_t bytes) {
    if (void* const moved = std::realloc(memory, bytes)) return moved;
    throw std::bad_alloc();
}
[[maybe_unused]] const bool memory_may_run_out = [] {
    mp_set_memory_functions([](std::size_t bytes) { return resize(nullptr, 0, bytes); }, resize, nullptr);
    return true;
}();

constexpr std::int64_t smallest_inline = -(std::int64_t{1} << 55), largest_inline = (std::int64_t{1} << 55) - 1;

Value inline_bigint(std::int64_t value) {
    return Value::from_bits(static_cast<std::uint64_t>(value) << 8 | std::uint64_t(Tag::SmallBigInt));
}
std::int64_t inline_value(Value value) { return static_cast<std::int64_t>(value.bits()) >> 8; }
bool is_inline(Value value) { return value.tag() == Tag::SmallBigInt; }

Value make(Agent& agent, std::uint64_t low, std::uint64_t high, bool negative) {
    if (high == 0 && low <= std::uint64_t(largest_inline) + negative) {
        const auto magnitude = static_cast<std::int64_t>(low);
        return inline_bigint(negative ? -magnitude : magnitude);
    }
    const auto made = agent.heap.make_empty<BigIntHeapData>();
    BigIntHeapData& record = agent.heap.edit(made);
    record.near = {low, high};
    record.negative = negative;
    return Value(made.word());
}
Value make(Agent& agent, Limbs limbs, bool negative) {
    limbs.trim();
    const std::size_t size = limbs.size();
    if (size <= 2) return make(agent, size ? limbs[0] : 0, size == 2 ? limbs[1] : 0, negative);
    const auto made = agent.heap.make_empty<BigIntHeapData>();
    BigIntHeapData& record = agent.heap.edit(made);
    record.far = limbs.data(), record.size = static_cast<std::uint32_t>(size), record.slots = limbs.take();
    record.negative = negative;
    return Value(made.word());
}

/// Sign and magnitude of any BigInt: a view of the record, or one limb of its own. Good while no record is freed.
class Magnitude {
public:
    Magnitude(const Heap& heap, Value value) {
        if (is_inline(value)) {
            const std::int64_t small = inline_value(value);
            negative = small < 0;
            own_ = negative ? -static_cast<std::uint64_t>(small) : small;
            limbs = {&own_, own_ ? 1u : 0u};
        } else {
            const BigIntHeapData& record = heap[Index<BigIntHeapData>(value)];
            negative = record.negative;
            limbs = record.limbs();
        }
    }
    Magnitude(const Magnitude&) = delete;

    const mp_limb_t* data() const { return limbs.data(); }
    std::size_t size() const { return limbs.size(); }
    std::size_t bits() const { return size() ? size() * 64 - std::countl_zero(limbs.back()) : 0; }

    std::span<const std::uint64_t> limbs;
    bool negative;

private:
    std::uint64_t own_ = 0;
};

/// The value, when it fits: then arithmetic needs no limbs.
std::optional<__int128> small_value(const Heap& heap, Value value) {
    if (is_inline(value)) return inline_value(value);
    const BigIntHeapData& record = heap[Index<BigIntHeapData>(value)];
    if (record.far || record.near[1] >> 63) return {};
    const auto magnitude = static_cast<__int128>(record.near[1]) << 64 | record.near[0];
    return record.negative ? -magnitude : magnitude;
}

/// The result of an operation on 128-bit integers, which answers whether it overflows; nothing when it does, or when
/// an operand is too large.
std::optional<Value> calculate_small(Agent& agent, Value left, Value right, auto&& overflows) {
    const auto a = small_value(agent.heap, left), b = small_value(agent.heap, right);
    __int128 result;
    if (!a || !b || overflows(*a, *b, &result)) return {};
    return from(agent, result);
}

int compare(const Magnitude& a, const Magnitude& b) {
    if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
    return a.size() ? mpn_cmp(a.data(), b.data(), a.size()) : 0;
}

ThrowOr<> too_large(Agent& agent) { return agent.throw_range_error("BigInt is too large to allocate"); }

ThrowOr<> add_signed(Agent& agent, Value left, Value right, bool subtract) {
    const Magnitude a(agent.heap, left), b(agent.heap, right);
    const bool b_negative = b.negative != subtract;
    const bool swapped = compare(a, b) < 0;
    const Magnitude &longer = swapped ? b : a, &shorter = swapped ? a : b;
    const bool negative = swapped ? b_negative : a.negative;
    if (longer.size() == 0) return inline_bigint(0);
    Limbs result(agent, longer.size() + 1);
    if (a.negative == b_negative) {
        if (std::max(a.bits(), b.bits()) >= max_bigint_bits) return too_large(agent);
        result.back() = shorter.size()
                            ? mpn_add(result.data(), longer.data(), longer.size(), shorter.data(), shorter.size())
                            : (mpn_copyi(result.data(), longer.data(), longer.size()), 0);
    } else if (shorter.size()) {
        mpn_sub(result.data(), longer.data(), longer.size(), shorter.data(), shorter.size());
    } else {
        mpn_copyi(result.data(), longer.data(), longer.size());
    }
    return make(agent, std::move(result), negative);
}

Limbs multiply_magnitudes(Agent& agent, std::span<const std::uint64_t> a, std::span<const std::uint64_t> b) {
    if (a.size() < b.size()) std::swap(a, b);
    Limbs product(agent, a.size() + b.size());
    if (!b.empty()) mpn_mul(product.data(), a.data(), a.size(), b.data(), b.size());
    product.trim();
    return product;
}

/// The value's two's complement in `count` limbs, and back.
Limbs to_complement(Agent& agent, const Magnitude& value, std::size_t count) {
    Limbs limbs(agent, value.limbs, count);
    if (value.negative) mpn_neg(limbs.data(), limbs.data(), count);
    return limbs;
}
Value from_complement(Agent& agent, Limbs limbs) {
    const bool negative = limbs.back() >> 63;
    if (negative) mpn_neg(limbs.data(), limbs.data(), limbs.size());
    return make(agent, std::move(limbs), negative);
}

Value bitwise(Agent& agent, Value left, Value right, auto&& combine) {
    const auto small_left = small_value(agent.heap, left), small_right = small_value(agent.heap, right);
    if (small_left && small_right) return from(agent, __int128{combine(*small_left, *small_right)});
    const Magnitude a(agent.heap, left), b(agent.heap, right);
    const std::size_t count = std::max(a.size(), b.size()) + 1;
    Limbs result = to_complement(agent, a, count);
    const Limbs other = to_complement(agent, b, count);
    for (std::size_t i = 0; i < count; ++i) result[i] = combine(result[i], other[i]);
    return from_complement(agent, std::move(result));
}

ThrowOr<> shift(Agent& agent, Value value, Value count, bool left) {
    constexpr std::int64_t farthest = 2 * max_bigint_bits;  // farther makes no difference
    std::int64_t distance = is_negative(agent, count) ? -farthest : farthest;
    if (is_inline(count)) distance = std::clamp(inline_value(count), -farthest, farthest);
    if (!left) distance = -distance;
    if (const auto small = small_value(agent.heap, value); small && distance < 128) {
        if (distance <= 0) return from(agent, *small >> std::min<std::int64_t>(-distance, 127));
        const __int128 shifted = *small << distance;
        if (shifted >> distance == *small) return from(agent, shifted);
    }
    const Magnitude a(agent.heap, value);
    if (a.size() == 0 || distance == 0) return value;
    if (distance > 0) {
        if (a.bits() + distance > max_bigint_bits) return too_large(agent);
        Limbs result(agent, a.size() + distance / 64 + 1);
        mp_limb_t* at = result.data() + distance / 64;
        if (distance % 64) {
            at[a.size()] = mpn_lshift(at, a.data(), a.size(), distance % 64);
        } else {
            mpn_copyi(at, a.data(), a.size());
        }
        return make(agent, std::move(result), a.negative);
    }
    const std::size_t down = -distance, whole = down / 64;
    if (down >= a.bits()) return inline_bigint(a.negative ? -1 : 0);
    Limbs result(agent, a.size() - whole + 1);
    bool lost = false;  // negative numbers round towards -infinity
    for (std::size_t i = 0; i < whole; ++i) lost |= a.limbs[i] != 0;
    if (down % 64) {
        lost |= mpn_rshift(result.data(), a.data() + whole, a.size() - whole, down % 64) != 0;
    } else {
        mpn_copyi(result.data(), a.data() + whole, a.size() - whole);
    }
    if (a.negative && lost) mpn_add_1(result.data(), result.data(), result.size(), 1);
    return make(agent, std::move(result), a.negative);
}

/// The value modulo 2^bits, and, when `is_signed`, from -2^(bits-1) on.
ThrowOr<> truncate(Agent& agent, double bits, Value value, bool is_signed) {
    if (bits == 0) return inline_bigint(0);
    if (const auto small = small_value(agent.heap, value); small && bits < 128) {
        const int above = 128 - static_cast<int>(bits);
        const auto shifted = static_cast<unsigned __int128>(*small) << above;
        if (is_signed) return from(agent, static_cast<__int128>(shifted) >> above);
        return from(agent, static_cast<__int128>(shifted >> above));
    }
    const Magnitude a(agent.heap, value);
    if (bits > static_cast<double>(a.bits()) + 1 && (is_signed || !a.negative)) return value;
    if (bits > static_cast<double>(max_bigint_bits)) return too_large(agent);
    const auto width = static_cast<std::size_t>(bits);
    Limbs limbs = to_complement(agent, a, width / 64 + 1);
    limbs.back() &= (std::uint64_t{1} << width % 64) - 1;
    const bool negative = is_signed && limbs[(width - 1) / 64] >> (width - 1) % 64 & 1;
    if (negative) limbs.back() |= ~std::uint64_t{0} << width % 64;
    return negative ? from_complement(agent, std::move(limbs)) : make(agent, std::move(limbs), false);
}

}

Value from(Agent& agent, std::int64_t value) {
    if (value >= smallest_inline && value <= largest_inline) return inline_bigint(value);
    return make(agent, value < 0 ? -static_cast<std::uint64_t>(value) : value, 0, value < 0);
}
Value from(Agent& agent, std::uint64_t value) { return make(agent, value, 0, false); }
Value from(Agent& agent, __int128 value) {
    const auto magnitude = value < 0 ? -static_cast<unsigned __int128>(value) : static_cast<unsigned __int128>(value);
    return make(agent, static_cast<std::uint64_t>(magnitude), static_cast<std::uint64_t>(magnitude >> 64), value < 0);
}

Value from_double(Agent& agent, double value) {
    if (std::abs(value) < 0x1p62) return from(agent, static_cast<std::int64_t>(value));
    int exponent;
    const auto significand = static_cast<std::uint64_t>(std::ldexp(std::frexp(std::abs(value), &exponent), 64));
    Limbs limbs(agent, (exponent + 63) / 64 + 1);
    const int low = exponent - 64;  // of the significand's lowest bit; at least -1
    if (low < 0) return make(agent, significand >> -low, 0, value < 0);
    limbs[low / 64] = significand << low % 64;
    if (low % 64) limbs[low / 64 + 1] = significand >> (64 - low % 64);
    return make(agent, std::move(limbs), value < 0);
}

std::optional<Value> parse(Agent& agent, std::string_view digits, int radix) {
    std::string values;
    values.reserve(digits.size());
    for (const char character : digits) {
        const int digit = quillmere::digit_value(character);
        if (digit >= radix) return std::nullopt;
        values += static_cast<char>(digit);
    }
    if (values.empty()) return std::nullopt;
    values.erase(0, std::min(values.find_first_not_of('\0'), values.size()));
    if (values.empty()) return inline_bigint(0);
    Limbs limbs(agent, values.size() * std::bit_width(unsigned(radix)) / 64 + 2);
    limbs.trim(mpn_set_str(limbs.data(), reinterpret_cast<const unsigned char*>(values.data()), values.size(), radix));
    return make(agent, std::move(limbs), false);
}

std::optional<Value> from_text(Agent& agent, std::string_view text) {
    text = quillmere::utf::trim_end(quillmere::utf::trim_start(text));
    if (text.empty()) return inline_bigint(0);
    if (text.size() > 2 && text[0] == '0') {
        const int radix = (text[1] | 0x20) == 'x' ? 16 : (text[1] | 0x20) == 'o' ? 8 : (text[1] | 0x20) == 'b' ? 2 : 0;
        if (radix) return parse(agent, text.substr(2), radix);
    }
    const bool negative = text[0] == '-';
    if (negative || text[0] == '+') text.remove_prefix(1);
    const auto value = parse(agent, text, 10);
    return value && negative ? negate(agent, *value) : value;
}

std::string to_text(const Agent& agent, Value value, int radix) {
    const Magnitude a(agent.heap, value);
    if (a.size() == 0) return "0";
    std::vector copy(a.limbs.begin(), a.limbs.end());  // mpn_get_str destroys it
    copy.push_back(0);
    std::string text(a.bits() / (std::bit_width(unsigned(radix)) - 1) + 2, '\0');
    text.resize(mpn_get_str(reinterpret_cast<unsigned char*>(text.data()), radix, copy.data(), a.size()));
    text.erase(0, text.find_first_not_of('\0'));
    for (char& digit : text) digit = static_cast<char>(digit < 10 ? '0' + digit : 'a' + digit - 10);
    return a.negative ? "-" + text : text;
}

double to_double(const Agent& agent, Value value) {
    const Magnitude a(agent.heap, value);
    const double magnitude = quillmere::nearest_double(a.limbs);
    return a.negative ? -magnitude : magnitude;
}

bool is_zero(Value value) { return value.bits() == inline_bigint(0).bits(); }
bool is_negative(const Agent& agent, Value value) { return Magnitude(agent.heap, value).negative; }

std::uint64_t to_uint64(const Agent& agent, Value value) {
    const Magnitude a(agent.heap, value);
    const std::uint64_t low = a.size() ? a.limbs[0] : 0;
    return a.negative ? -low : low;
}

bool equal(const Heap& heap, Value left, Value right) { return compare(heap, left, right) == 0; }

int compare(const Heap& heap, Value left, Value right) {
    if (is_inline(left) && is_inline(right))
        return (inline_value(left) > inline_value(right)) - (inline_value(left) < inline_value(right));
    const Magnitude a(heap, left), b(heap, right);
    if (a.negative != b.negative) return a.negative ? -1 : 1;
    return a.negative ? -compare(a, b) : compare(a, b);
}

int compare_to_double(const Heap& heap, Value left, double right) {
    const Magnitude a(heap, left);
    if (right == 0) return a.size() == 0 ? 0 : a.negative ? -1 : 1;
    if (a.size() == 0 || a.negative != (right < 0)) return right < 0 ? 1 : -1;
    const int sign = a.negative ? -1 : 1;
    const double magnitude = std::abs(right);
    if (magnitude < 1) return sign;
    if (std::isinf(magnitude)) return -sign;
    int exponent;
    std::frexp(magnitude, &exponent);  // 2^(exponent-1) <= magnitude < 2^exponent
    if (a.bits() != static_cast<std::size_t>(exponent))
        return a.bits() < static_cast<std::size_t>(exponent) ? -sign : sign;
    const double whole = std::trunc(magnitude);
    for (std::size_t i = a.size(); i-- > 0;) {
        const std::uint64_t limb = wrap(std::trunc(std::ldexp(whole, -static_cast<int>(i) * 64)));
        if (a.limbs[i] != limb) return a.limbs[i] < limb ? -sign : sign;
    }
    return whole < magnitude ? -sign : 0;
}

std::uint64_t hash(const Heap& heap, Value value) {
    std::uint64_t result = hash_seed;
    for (const std::uint64_t limb : Magnitude(heap, value).limbs) result = mix(result ^ limb);
    return result;
}

ThrowOr<> add(Agent& agent, Value left, Value right) {
    if (is_inline(left) && is_inline(right)) return from(agent, inline_value(left) + inline_value(right));
    const auto overflows = [](__int128 a, __int128 b, __int128* sum) { return __builtin_add_overflow(a, b, sum); };
    if (const auto small = calculate_small(agent, left, right, overflows)) return *small;
    return add_signed(agent, left, right, false);
}
ThrowOr<> subtract(Agent& agent, Value left, Value right) {
    if (is_inline(left) && is_inline(right)) return from(agent, inline_value(left) - inline_value(right));
    const auto overflows = [](__int128 a, __int128 b, __int128* rest) { return __builtin_sub_overflow(a, b, rest); };
    if (const auto small = calculate_small(agent, left, right, overflows)) return *small;
    return add_signed(agent, left, right, true);
}

namespace {

// Out of line, so that small numbers take no time for them.
[[gnu::noinline]] ThrowOr<> multiply_long(Agent& agent, Value left, Value right) {
    const Magnitude a(agent.heap, left), b(agent.heap, right);
    if (a.bits() + b.bits() > max_bigint_bits) return too_large(agent);
    return make(agent, multiply_magnitudes(agent, a.limbs, b.limbs), a.negative != b.negative);
}

enum class Division : std::uint8_t { Quotient, Remainder };
[[gnu::noinline]] Value divide_long(Agent& agent, Value left, Value right, Division wanted) {
    const Magnitude a(agent.heap, left), b(agent.heap, right);
    if (compare(a, b) < 0) return wanted == Division::Quotient ? inline_bigint(0) : left;
    Limbs quotient(agent, a.size() - b.size() + 1), rest(agent, b.size());
    mpn_tdiv_qr(quotient.data(), rest.data(), 0, a.data(), a.size(), b.data(), b.size());
    return wanted == Division::Quotient ? make(agent, std::move(quotient), a.negative != b.negative)
                                        : make(agent, std::move(rest), a.negative);
}

}

ThrowOr<> multiply(Agent& agent, Value left, Value right) {
    if (is_inline(left) && is_inline(right))
        return from(agent, static_cast<__int128>(inline_value(left)) * inline_value(right));
    const auto overflows = [](__int128 a, __int128 b, __int128* all) { return __builtin_mul_overflow(a, b, all); };
    if (const auto small = calculate_small(agent, left, right, overflows)) return *small;
    return multiply_long(agent, left, right);
}

namespace {

template <Division wanted>
ThrowOr<> divide(Agent& agent, Value left, Value right) {
    constexpr bool quotient_wanted = wanted == Division::Quotient;
    const auto compute = [](auto a, auto b) { return quotient_wanted ? a / b : a % b; };
    if (is_zero(right)) return agent.throw_range_error("Division by zero");
    if (is_inline(left) && is_inline(right)) return from(agent, compute(inline_value(left), inline_value(right)));
    const auto overflows = [&](__int128 a, __int128 b, __int128* result) {
        *result = compute(a, b);
        return false;
    };
    if (const auto small = calculate_small(agent, left, right, overflows)) return *small;
    return divide_long(agent, left, right, wanted);
}

}

ThrowOr<> divide(Agent& agent, Value left, Value right) { return divide<Division::Quotient>(agent, left, right); }
ThrowOr<> remainder(Agent& agent, Value left, Value right) { return divide<Division::Remainder>(agent, left, right); }

ThrowOr<> exponentiate(Agent& agent, Value left, Value right) {
    if (is_negative(agent, right)) return agent.throw_range_error("exponent must be positive");
    const Magnitude base(agent.heap, left), power(agent.heap, right);
    const bool odd = power.size() && power.limbs[0] & 1;
    if (power.size() == 0) return inline_bigint(1);
    if (base.size() == 0 || base.bits() == 1)
        return inline_bigint(base.size() == 0 ? 0 : base.negative && odd ? -1 : 1);
    if (power.bits() > 32) return agent.throw_range_error("exponent over bounds");
    const std::uint64_t exponent = power.limbs[0];
    if ((base.bits() - 1) * exponent >= max_bigint_bits) return too_large(agent);
    constexpr std::uint64_t one[] = {1};
    Limbs result(agent, one, 1), square(agent, base.limbs, base.size());
    for (std::uint64_t rest = exponent;;) {
        if (rest & 1) result = multiply_magnitudes(agent, result, square);
        if (!(rest >>= 1)) break;
        square = multiply_magnitudes(agent, square, square);
    }
    return make(agent, std::move(result), base.negative && odd);
}

ThrowOr<> shift_left(Agent& agent, Value left, Value right) { return shift(agent, left, right, true); }
ThrowOr<> shift_right(Agent& agent, Value left, Value right) { return shift(agent, left, right, false); }

Value bitwise_and(Agent& agent, Value left, Value right) {
    if (is_inline(right) && inline_value(right) >= 0)  // as in `n & 1n`: the lowest limb is enough
        return inline_bigint(static_cast<std::int64_t>(to_uint64(agent, left) & inline_value(right)));
    return bitwise(agent, left, right, std::bit_and<>());
}
Value bitwise_or(Agent& agent, Value left, Value right) { return bitwise(agent, left, right, std::bit_or<>()); }
Value bitwise_xor(Agent& agent, Value left, Value right) { return bitwise(agent, left, right, std::bit_xor<>()); }
Value bitwise_not(Agent& agent, Value value) { return MUST(subtract(agent, inline_bigint(-1), value)); }

Value negate(Agent& agent, Value value) {
    if (const auto small = small_value(agent.heap, value)) return from(agent, -*small);
    const Magnitude a(agent.heap, value);
    return make(agent, Limbs(agent, a.limbs, a.size()), !a.negative);
}

ThrowOr<> as_int(Agent& agent, double bits, Value value) { return truncate(agent, bits, value, true); }
ThrowOr<> as_uint(Agent& agent, double bits, Value value) { return truncate(agent, bits, value, false); }

}

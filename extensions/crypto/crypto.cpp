#include "support/crypto.h"

#include "extensions/profile.h"
#include "runtime/bytes.h"
#include "support/random.h"

namespace quillmere {

namespace {

// --- For embedded sources

/// digest(name, bytes): a Uint8Array, or undefined for a name that stands for no hash function.
ThrowOr<> native_digest(Agent& agent, Text name, Bytes data) {
    const EVP_MD* const hash = find_hash(name);
    if (!hash) return quor::undefined;
    const quor::Object result = TRY(quor::create_typed_array(agent, quor::Element::Uint8, digest_size(hash)));
    digest(hash, {reinterpret_cast<const std::uint8_t*>(data.data()), data.size()},
           reinterpret_cast<std::uint8_t*>(quor::view(agent, result).data));
    return result;
}

/// fillRandom(view): random numbers for secrets, in any buffer or view.
void native_fill_random(Bytes place) { fill_random(place); }

constexpr Op native_ops[] = {
    {"digest", op<native_digest>, 2},
    {"fillRandom", op<native_fill_random>, 1},
};

}

constinit const Extension crypto_extension{.name = "quillmere:crypto", .native_ops = native_ops};

}

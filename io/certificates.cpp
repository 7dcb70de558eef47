#include "io/certificates.h"

// The built-in authorities are the system's list when the program was built. A program that makes no connection pays
// nothing for them, and the first connection little: they are indexed by their subjects without being parsed, and
// OpenSSL asks for the one that a chain ends in.

#include <openssl/err.h>
#include <openssl/x509_vfy.h>

#include <cstdlib>
#include <mutex>

#include "io/files.h"
#include "support/base64.h"
#include "support/check.h"
#include "support/crypto.h"

asm(R"(
    .pushsection .rodata
quillmere_authorities:
    .incbin "/etc/ssl/certs/ca-certificates.crt"
quillmere_authorities_end:
    .popsection
)");
extern "C" const char quillmere_authorities[], quillmere_authorities_end[];

namespace quillmere {

void FreeCertificateStore::operator()(x509_store_st* store) const { X509_STORE_free(store); }

// --- PEM (RFC 7468)

Io<std::vector<std::string>> read_certificates(std::string_view pem) {
    constexpr std::string_view begin = "-----BEGIN ", dashes = "-----";
    const auto fail = [](std::string why) { return std::unexpected(IoError{io_code::invalid_data, std::move(why)}); };
    std::vector<std::string> certificates;
    std::string label, digits;  // of the section that the line stands in; no label: none
    while (!pem.empty()) {
        std::string_view line = pem.substr(0, pem.find('\n'));
        pem.remove_prefix(std::min(line.size() + 1, pem.size()));
        line = line.substr(0, line.find_last_not_of(" \t\r") + 1);
        if (line.starts_with(begin)) {
            if (line.size() < begin.size() + dashes.size() || !line.ends_with(dashes))
                return fail("illegal section start: \"" + std::string(line) + "\"");
            label = line.substr(begin.size(), line.size() - begin.size() - dashes.size());
            digits.clear();
        } else if (!label.empty() && line == "-----END " + label + "-----") {
            if (label == "CERTIFICATE") {
                auto certificate = base64_decode(digits);
                if (!certificate) return fail("invalid base64");
                certificates.push_back(*std::move(certificate));
            }
            label.clear();
        } else if (!label.empty()) {
            digits += line;
        }
    }
    if (!label.empty()) return fail("section end \"-----END " + label + "-----\" missing");
    return certificates;
}

// --- The built-in authorities

namespace {

using Certificate = std::unique_ptr<X509, decltype(&X509_free)>;
Certificate parse(std::string_view der) {
    auto bytes = reinterpret_cast<const unsigned char*>(der.data());
    return {d2i_X509(nullptr, &bytes, static_cast<long>(der.size())), X509_free};
}

/// An element of DER. What is cut off has no content.
struct Element {
    std::string_view whole, content;
};
Element take_element(std::string_view& bytes) {
    std::size_t head = 2, size = 0;
    const auto byte = [&](std::size_t at) { return at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0u; };
    if (byte(1) < 128) {
        size = byte(1);
    } else {
        for (const std::size_t end = 2 + std::min(byte(1) & 127, 4u); head < end;) size = size << 8 | byte(head++);
    }
    const std::string_view whole = bytes.substr(0, head + size);
    bytes.remove_prefix(whole.size());
    return {whole, whole.substr(std::min(head, whole.size()))};
}
/// The whole element of the subject's name.
std::string_view subject_of(std::string_view certificate) {
    std::string_view fields = take_element(certificate).content;
    fields = take_element(fields).content;
    // Serial number, signature, issuer and validity come before it, and first of all a version unless it is the first.
    for (int before = fields.starts_with('\xA0') ? 5 : 4; before > 0; --before) take_element(fields);
    return take_element(fields).whole;
}

struct Authority {
    std::string certificate;
    std::string_view subject;
    Certificate parsed{nullptr, X509_free};  // once it has been asked for
};
std::vector<Authority>& authorities() {
    static std::vector<Authority> list = [] {
        std::vector<Authority> made;
        const auto add = [&](std::string_view pem) {
            auto certificates = read_certificates(pem);
            if (!certificates) return false;
            for (std::string& each : *certificates) made.push_back({std::move(each), {}});
            return true;
        };
        QUOR_CHECK(add({quillmere_authorities, quillmere_authorities_end}));
        if (const char* const file = std::getenv("SSL_CERT_FILE")) add(read_file(file).value_or(""));
        for (Authority& each : made) each.subject = subject_of(each.certificate);
        return made;
    }();
    return list;
}

/// Adds the authorities of that name to the store that asks, and answers the first.
int find_authority(X509_LOOKUP* lookup, X509_LOOKUP_TYPE type, const X509_NAME* name, X509_OBJECT* found) {
    const unsigned char* bytes;
    std::size_t size;
    if (type != X509_LU_X509 || !X509_NAME_get0_der(name, &bytes, &size)) return 0;
    const std::string_view subject(reinterpret_cast<const char*>(bytes), size);
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    bool any = false;
    for (Authority& each : authorities()) {
        if (each.subject != subject) continue;
        if (!each.parsed) each.parsed = parse(each.certificate);
        X509* const certificate = each.parsed.get();
        if (!certificate || !X509_STORE_add_cert(X509_LOOKUP_get_store(lookup), certificate)) continue;
        if (!std::exchange(any, true)) {
            X509_OBJECT_set1_X509(found, certificate);
            X509_free(certificate);  // `found` borrows it from the list
        }
    }
    return any;
}
X509_LOOKUP_METHOD* authority_lookup() {
    static X509_LOOKUP_METHOD* const method = [] {
        X509_LOOKUP_METHOD* const made = X509_LOOKUP_meth_new("built-in authorities");
        crypto::need(made && X509_LOOKUP_meth_set_get_by_subject(made, find_authority));
        return made;
    }();
    return method;
}

}

Io<CertificateStore> make_certificate_store(const std::vector<std::string>& certificates) {
    CertificateStore store(X509_STORE_new());
    crypto::need(store && X509_STORE_add_lookup(store.get(), authority_lookup()));
    for (const std::string& text : certificates) {
        const auto read = read_certificates(text);
        if (!read) return std::unexpected(read.error());
        for (const std::string& each : *read) {
            ERR_clear_error();
            const Certificate certificate = parse(each);
            if (certificate && X509_STORE_add_cert(store.get(), certificate.get())) continue;
            const char* const reason = ERR_reason_error_string(ERR_peek_last_error());
            return std::unexpected(IoError{io_code::invalid_data, reason ? reason : "malformed certificate"});
        }
    }
    return store;
}

}

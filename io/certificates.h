#pragma once

#include <memory>
#include <string>
#include <vector>

#include "io/io_error.h"

struct x509_store_st;

namespace quillmere {

/// The certificates of a text in PEM, as DER. Sections of other kinds and whatever stands between them are passed over.
Io<std::vector<std::string>> read_certificates(std::string_view pem);

struct FreeCertificateStore {
    void operator()(x509_store_st* store) const;
};
/// The authorities that a certificate may come from.
using CertificateStore = std::unique_ptr<x509_store_st, FreeCertificateStore>;

/// The authorities that browsers trust, those of the file that SSL_CERT_FILE names, and the certificates of these PEM
/// texts.
Io<CertificateStore> make_certificate_store(const std::vector<std::string>& certificates);

}

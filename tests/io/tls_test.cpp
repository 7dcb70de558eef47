#include "io/tls.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>

TEST(Tls, offers_its_suites_in_order) {
    const auto context = quillmere::make_tls_client_context();  // ends the process when OpenSSL refuses a name
    const STACK_OF(SSL_CIPHER)* suites = SSL_CTX_get_ciphers(context.get());
    ASSERT_EQ(sk_SSL_CIPHER_num(suites), 9);
    constexpr unsigned ids[] = {0x1302, 0x1301, 0x1303, 0xC02C, 0xC02B, 0xCCA9, 0xC030, 0xC02F, 0xCCA8};
    for (int i = 0; i < 9; ++i) EXPECT_EQ(SSL_CIPHER_get_protocol_id(sk_SSL_CIPHER_value(suites, i)), ids[i]);
}

/*
 * Encodes DER octets as a PEM block in a memory BIO and returns a copy of the text.
 */
#include <openssl/pem.h>

#include <string>

#include "platform/crypto/openssl.h"
#include "platform/crypto/secret.h"
#include "platform/crypto/x509.h"

namespace tarnwel::crypto {

std::string ToPem(std::string_view kind, ByteView der) {
    const octetStream output(must(BIO_new(BIO_s_secmem())));
    must(PEM_write_bio(output.get(), std::string(kind).c_str(), "", der.data(),
                       static_cast<long>(der.size())) > 0);
    char* text = nullptr;
    // The text has no final zero and belongs to the BIO, so the string is built from the length.
    const long length = BIO_get_mem_data(output.get(), &text);
    return {text, static_cast<size_t>(length)};
}

}  // namespace tarnwel::crypto

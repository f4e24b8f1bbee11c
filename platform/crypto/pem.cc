#include <openssl/pem.h>

#include <string>

#include "platform/crypto/openssl.h"
#include "platform/crypto/secret.h"
#include "platform/crypto/x509.h"

namespace tarnwel::crypto {

std::vector<Bytes> FromPemBlocks(std::string_view text, std::string_view kind) {
    std::vector<Bytes> blocks;
    const octetStream input = toStream(text);
    char *name = nullptr, *header = nullptr;
    uint8_t* data = nullptr;
    long length = 0;
    while (PEM_read_bio(input.get(), &name, &header, &data, &length) == 1) {
        const std::span block(data, static_cast<size_t>(length));
        if (name == kind) blocks.push_back(Copy(block));
        Wipe(block);
        OPENSSL_free(name);
        OPENSSL_free(header);
        OPENSSL_free(data);
    }
    forgetFailures();
    return blocks;
}

std::string ToPem(std::string_view kind, ByteView der) {
    const octetStream output(must(BIO_new(BIO_s_secmem())));
    must(PEM_write_bio(output.get(), std::string(kind).c_str(), "", der.data(),
                       static_cast<long>(der.size())) > 0);
    char* text = nullptr;
    const long length = BIO_get_mem_data(output.get(), &text);
    return {text, static_cast<size_t>(length)};
}

}  // namespace tarnwel::crypto

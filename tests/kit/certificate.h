#pragma once

#include <string_view>

namespace tarnwel::kit {

// A self-signed server certificate for tests: "localhost", "lamp.test", 127.0.0.1 and ::1, from
// 2020 to 2120. Made with openssl.
inline constexpr std::string_view ServerFingerprint =
    "3e770abafb6db89d6022a2f13f89e6a32e5094f149c8944837c14a2cd938e200";
inline constexpr std::string_view ServerPem = R"(-----BEGIN CERTIFICATE-----
MIIBiDCCAS6gAwIBAgIBATAKBggqhkjOPQQDAjAWMRQwEgYDVQQDDAtUZXN0IFNl
cnZlcjAgFw0yMDAxMDEwMDAwMDBaGA8yMTIwMDEwMTAwMDAwMFowFjEUMBIGA1UE
AwwLVGVzdCBTZXJ2ZXIwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAAR0aDcgtxYU
fcTzrkzFOs4FOe1GDLI4l94y6DaJ4h0K8VSVSa7VPDqNklYyFD2sAqlr0vSLI7og
ThOiSRZJhcc0o2swaTA3BgNVHREEMDAugglsb2NhbGhvc3SCCWxhbXAudGVzdIcE
fwAAAYcQAAAAAAAAAAAAAAAAAAAAATAPBgNVHRMBAf8EBTADAQH/MB0GA1UdDgQW
BBTXX/Iz8S8uV+k9WDri87sdIDrczjAKBggqhkjOPQQDAgNIADBFAiEAhwqkIoCI
me5obAX08sQNJ5m8lGBLIGCpVmwSeeyuVI4CIEHaz7iSVUobkVI2//27W6Z4xg1c
LfiVplaP0UE2rMiO
-----END CERTIFICATE-----
-----BEGIN EC PRIVATE KEY-----
MHcCAQEEIBYdsaaHrq7+Nyih67515vR0AcRCDJvF2CJbht0yB+eFoAoGCCqGSM49
AwEHoUQDQgAEdGg3ILcWFH3E865MxTrOBTntRgyyOJfeMug2ieIdCvFUlUmu1Tw6
jZJWMhQ9rAKpa9L0iyO6IE4TokkWSYXHNA==
-----END EC PRIVATE KEY-----
)";

}  // namespace tarnwel::kit

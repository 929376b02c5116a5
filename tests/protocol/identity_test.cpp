#include "protocol/identity.h"

#include <botan/bigint.h>
#include <botan/der_enc.h>
#include <botan/pem.h>

#include "protocol/key.h"

namespace kq {
namespace {

TEST(Identity, KeepsItsKeyAndLevelThroughExport) {
    auto identity = make_identity();
    EXPECT_GE(security_level(identity), 8);
    auto text = export_identity(identity);
    ASSERT_TRUE(text);
    EXPECT_EQ(import_identity(" " + *text + "\n"), identity);
    // An exported identity begins with a number and the letter "V". About one in 400 private keys begins like
    // this, too. The program must still import it as a private key.
    for (std::string key :
         {identity.private_key, std::string("2V9SPF2ffP0vEEK2H79yNH86doi4i/4uMn+WDCi7QUU=")}) {
        EXPECT_EQ(import_identity(key), (Identity{key, 0}));
        EXPECT_EQ(import_identity("1234V" + key), (Identity{key, 1234}));
    }
    EXPECT_EQ(unique_id(identity)->size(), 28u);
    EXPECT_NE(*unique_id(identity), *unique_id(make_identity()));
    EXPECT_FALSE(export_identity({identity.private_key, 0}));
}

TEST(Identity, TakesKeysOfOtherPrograms) {
    // This key was made with: openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256
    auto pem = R"(-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgHwhHNPANa9XFUQoF
4Wn6l3J1r3fqTcJZLz02niMw+mmhRANCAAQjPIJop/7+sd+JA/AXPh1Oaadw1TZ4
gthQjkGnoUr45mxZ8Le+W9Z4JmKTQj6h9spZtmw+RkwL2RHUZ1euDk7K
-----END PRIVATE KEY-----
)";
    auto identity = import_identity(pem);
    ASSERT_TRUE(identity);
    EXPECT_EQ(identity->private_key, "HwhHNPANa9XFUQoF4Wn6l3J1r3fqTcJZLz02niMw+mk=");
}

TEST(Identity, RefusesWhatIsNoKey) {
    for (auto text : {"", "  ", "12V", "hello", "AAAA", "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=",
                      "//////////////////////////////////////////8="}) {
        EXPECT_FALSE(import_identity(text)) << text;
        EXPECT_EQ(security_level({text, 5}), 0) << text;
    }
}

// A DSA key, which can only sign. The program must refuse it at once: computing its public key would take
// hours.
TEST(Identity, DoesNotCalculateWithEndlessNumbers) {
    const auto number = Botan::BigInt::power_of_2(500'000) + 1;
    std::vector<std::uint8_t> secret, key;
    Botan::DER_Encoder(secret).encode(number - 2);
    Botan::DER_Encoder(key)
        .start_cons(Botan::SEQUENCE)
        .encode(std::size_t(0))
        .start_cons(Botan::SEQUENCE)
        .encode(Botan::OID("1.2.840.10040.4.1"))
        .start_cons(Botan::SEQUENCE)
        .encode(number)
        .encode(number - 2)
        .encode(number - 4)
        .end_cons()
        .end_cons()
        .encode(secret, Botan::OCTET_STRING)
        .end_cons();
    EXPECT_FALSE(import_identity(Botan::PEM_Code::encode(key, "PRIVATE KEY")));
}

TEST(Identity, RaisingTheLevelCanBeStoppedAndHasALimit) {
    auto identity = make_identity();
    auto raised = raise_security_level(identity, 12, {});
    ASSERT_TRUE(raised);
    EXPECT_GE(security_level(*raised), 12);
    EXPECT_EQ(raised->private_key, identity.private_key);
    EXPECT_FALSE(raise_security_level(identity, 60, {}));
    std::stop_source stop;
    stop.request_stop();
    EXPECT_FALSE(raise_security_level(identity, highest_security_level, stop.get_token()));
}

}  // namespace
}  // namespace kq

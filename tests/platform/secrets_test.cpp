/*
 * Tests the secret store against a fake secret service on a private bus. Calls of the store travel
 * over the bus to the static handlers, which run on the thread of FakeKeyring. Only that thread
 * uses name and secret once it runs, so they have no lock; the test steers the answers through two
 * atomic flags. A secret counts as present while name is not empty: create sets it, search
 * compares with it and remove clears it.
 */
#include "platform/secrets.h"

#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

#include <atomic>
#include <thread>

#include "platform/own_bus.h"

namespace kq {
namespace {

constexpr const char *root = "/org/freedesktop/secrets",
                     *collection = "/org/freedesktop/secrets/collection/login",
                     *item = "/org/freedesktop/secrets/collection/login/1";

// A fake of the desktop's secret service, with room for one secret.
class FakeKeyring {
  public:
    // The objects come before the bus name, so a client that sees the name also finds them. The
    // thread starts last, because an sd-bus connection must not be used by two threads at once.
    FakeKeyring() {
        EXPECT_GE(sd_bus_open_user(&bus), 0);
        for (auto [place, interface, methods] :
             {std::tuple(root, "org.freedesktop.Secret.Service", service_methods),
              {collection, "org.freedesktop.Secret.Collection", collection_methods},
              {item, "org.freedesktop.Secret.Item", item_methods}})
            EXPECT_GE(sd_bus_add_object_vtable(bus, nullptr, place, interface, methods, this), 0);
        EXPECT_GE(sd_bus_request_name(bus, "org.freedesktop.secrets", 0), 0);
        thread = std::thread([this] {
            // sd_bus_process returns 0 when nothing is left to do. The wait ends after 10 ms at
            // the latest, so the loop soon notices stopping.
            while (!stopping)
                if (sd_bus_process(bus, nullptr) == 0) sd_bus_wait(bus, 10'000);
        });
    }
    ~FakeKeyring() {
        stopping = true;
        // The thread uses the connection until it ends, so the join must come before the close.
        thread.join();
        sd_bus_flush_close_unref(bus);
    }

    std::atomic<bool> is_locked = false, has_to_ask = false;

  private:
    static FakeKeyring& self(void* data) { return *static_cast<FakeKeyring*>(data); }
    // Does not look at the request. Each caller gets the same session path, which get repeats in
    // its answer.
    static int open(sd_bus_message* call, void*, sd_bus_error*) {
        return sd_bus_reply_method_return(call, "vo", "s", "", "/session/1");
    }
    // Any alias leads to the one collection.
    static int read_alias(sd_bus_message* call, void*, sd_bus_error*) {
        return sd_bus_reply_method_return(call, "o", collection);
    }
    static int locked(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply, void* data,
                      sd_bus_error*) {
        // A property handler only appends to the reply that sd-bus sends. "b" reads an int from
        // the variable arguments, so the atomic has to be converted first.
        return sd_bus_message_append(reply, "b", int(self(data).is_locked));
    }
    static int search(sd_bus_message* call, void* data, sd_bus_error*) {
        auto& keyring = self(data);
        // Without the second check, a search without a "name" attribute would match an empty
        // keyring.
        bool is_there = read_name(call) == keyring.name && !keyring.name.empty();
        // The answer has two lists, first the unlocked items and then the locked ones. Each list
        // begins with its length, so 0, 1, item means nothing unlocked and one locked item.
        if (!is_there) return sd_bus_reply_method_return(call, "aoao", 0, 0);
        return keyring.is_locked ? sd_bus_reply_method_return(call, "aoao", 0, 1, item)
                                 : sd_bus_reply_method_return(call, "aoao", 1, item, 0);
    }
    static int create(sd_bus_message* call, void* data, sd_bus_error*) {
        auto& keyring = self(data);
        // Answers with no item but the path of a prompt, and returns before anything is stored. So
        // an earlier secret survives.
        if (keyring.has_to_ask) return sd_bus_reply_method_return(call, "oo", "/", "/prompt/1");
        // The message is read strictly from front to back. Each container that is entered must be
        // left again, and each unused value skipped, or the next read fails.
        sd_bus_message_enter_container(call, 'a', "{sv}");
        while (sd_bus_message_enter_container(call, 'e', "sv") > 0) {
            const char* key = "";
            sd_bus_message_read(call, "s", &key);
            // The key is a full property name with the interface in front, so only its end is
            // compared.
            if (std::string_view(key).ends_with("Attributes")) {
                sd_bus_message_enter_container(call, 'v', "a{ss}");
                keyring.name = read_name(call);
                sd_bus_message_exit_container(call);
            } else {
                sd_bus_message_skip(call, "v");
            }
            sd_bus_message_exit_container(call);
        }
        sd_bus_message_exit_container(call);
        const void* bytes = nullptr;
        std::size_t size = 0;
        sd_bus_message_enter_container(call, 'r', "oayays");
        // Skips the session path and the parameters; the secret is the second byte array.
        sd_bus_message_skip(call, "oay");
        sd_bus_message_read_array(call, 'y', &bytes, &size);
        // bytes points into the message, so the content is copied. The size keeps zero bytes in
        // it.
        keyring.secret.assign(static_cast<const char*>(bytes), size);
        return sd_bus_reply_method_return(call, "oo", item, "/");
    }
    // Reads a dictionary of attributes at the current position, for both search and create. The
    // result is empty if there is no "name"; with several, the last one counts.
    static std::string read_name(sd_bus_message* message) {
        std::string name;
        const char *key = "", *value = "";
        sd_bus_message_enter_container(message, 'a', "{ss}");
        while (sd_bus_message_read(message, "{ss}", &key, &value) > 0)
            if (std::string_view(key) == "name") name = value;
        sd_bus_message_exit_container(message);
        return name;
    }
    static int get(sd_bus_message* call, void* data, sd_bus_error*) {
        auto& secret = self(data).secret;
        sd_bus_message* reply = nullptr;
        sd_bus_message_new_method_return(call, &reply);
        sd_bus_message_open_container(reply, 'r', "oayays");
        sd_bus_message_append(reply, "o", "/session/1");
        sd_bus_message_append_array(reply, 'y', "", 0);
        // Same order as create reads: session, parameters, secret, content type.
        sd_bus_message_append_array(reply, 'y', secret.data(), secret.size());
        sd_bus_message_append(reply, "s", "text/plain");
        sd_bus_message_close_container(reply);
        // With a null bus, sd-bus sends the reply on the connection that the message belongs to.
        int sent = sd_bus_send(nullptr, reply, nullptr);
        sd_bus_message_unref(reply);
        return sent;
    }
    static int remove(sd_bus_message* call, void* data, sd_bus_error*) {
        // The bytes stay in secret, but search no longer offers the item.
        self(data).name.clear();
        return sd_bus_reply_method_return(call, "o", "/");
    }
    // The signatures in these tables must agree with what the handlers read and append, because
    // sd-bus checks calls against them.
    static constexpr sd_bus_vtable service_methods[] = {
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("OpenSession", "sv", "vo", open, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("ReadAlias", "s", "o", read_alias, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("SearchItems", "a{ss}", "aoao", search, SD_BUS_VTABLE_UNPRIVILEGED), SD_BUS_VTABLE_END};
    static constexpr sd_bus_vtable collection_methods[] = {
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("CreateItem", "a{sv}(oayays)b", "oo", create, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_PROPERTY("Locked", "b", locked, 0, 0), SD_BUS_VTABLE_END};
    static constexpr sd_bus_vtable item_methods[] = {
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("GetSecret", "o", "(oayays)", get, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("Delete", "", "o", remove, SD_BUS_VTABLE_UNPRIVILEGED), SD_BUS_VTABLE_END};

    sd_bus* bus = nullptr;
    std::string name, secret;
    std::atomic<bool> stopping = false;
    std::thread thread;
};

TEST(SecretStore, KeepsSecretsWhereTheDesktopAsksNobody) {
    // Declared before keyring, so the fake closes its connection while the bus still runs.
    OwnBus bus;
    auto secrets = make_secret_store();
    EXPECT_FALSE(secrets->keep("key", "x")) << "there is no such place";
    // The store already exists and has failed once. It must find a service that appears later.
    FakeKeyring keyring;
    // The length is needed: without it the string would end before the zero byte.
    const std::string secret("s\0e", 3);
    EXPECT_TRUE(secrets->keep("key", secret));
    EXPECT_EQ(secrets->find("key"), secret);
    EXPECT_FALSE(secrets->find("other"));
    keyring.is_locked = true;
    EXPECT_FALSE(secrets->find("key"));
    // create does not look at is_locked, so the refusal has to come from the store.
    EXPECT_FALSE(secrets->keep("key", "new"));
    keyring.is_locked = false;
    keyring.has_to_ask = true;
    EXPECT_FALSE(secrets->keep("key", "new"));
    // Neither refused attempt may have replaced the first secret.
    EXPECT_EQ(secrets->find("key"), secret);
    secrets->forget("key");
    EXPECT_FALSE(secrets->find("key"));
}

}  // namespace
}  // namespace kq

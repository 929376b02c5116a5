#include <systemd/sd-bus.h>

#include <chrono>

#include "base/build_info.h"
#include "platform/secrets.h"

namespace kq {
namespace {

constexpr const char *service = "org.freedesktop.secrets", *root = "/org/freedesktop/secrets",
                     *service_interface = "org.freedesktop.Secret.Service",
                     *collection_interface = "org.freedesktop.Secret.Collection",
                     *item_interface = "org.freedesktop.Secret.Item";

using Message = std::unique_ptr<sd_bus_message, decltype([](sd_bus_message* m) { sd_bus_message_unref(m); })>;

// A connection to the desktop's secret service. Each call of the `SecretStore` opens a new one.
class Secrets {
  public:
    static Result<Secrets> open() {
        sd_bus* opened = nullptr;
        if (sd_bus_open_user(&opened) < 0) return fail("the desktop keeps no secrets");
        Secrets secrets;
        secrets.bus.reset(opened);
        sd_bus_set_method_call_timeout(opened, std::chrono::microseconds(std::chrono::seconds(2)).count());
        // The method "plain" sends secrets unencrypted. That is safe here: only the user's own programs are
        // on this D-Bus, and they can request the secrets themselves.
        auto reply = TRY(secrets.call(root, service_interface, "OpenSession", "sv", "plain", "s", ""));
        sd_bus_message_skip(reply.get(), "v");
        secrets.session = read_path(reply);
        return secrets;
    }

    Result<> keep(const std::string& name, const std::string& secret) {
        auto found = TRY(call(root, service_interface, "ReadAlias", "s", "default"));
        auto collection = read_path(found);
        int is_locked = 1;
        if (collection != "/")
            sd_bus_get_property_trivial(bus.get(), service, collection.c_str(), collection_interface,
                                        "Locked", nullptr, 'b', &is_locked);
        if (is_locked) return fail("the desktop's secrets are locked");

        sd_bus_message* made = nullptr;
        sd_bus_message_new_method_call(bus.get(), &made, service, collection.c_str(), collection_interface,
                                       "CreateItem");
        Message question(made);
        sd_bus_message_append(made, "a{sv}", 2, "org.freedesktop.Secret.Item.Label", "s",
                              std::string(product_name).c_str(), "org.freedesktop.Secret.Item.Attributes",
                              "a{ss}", 2, "application", program_identifier, "name", name.c_str());
        sd_bus_message_open_container(made, 'r', "oayays");
        sd_bus_message_append(made, "o", session.c_str());
        sd_bus_message_append_array(made, 'y', "", 0);
        sd_bus_message_append_array(made, 'y', secret.data(), secret.size());
        sd_bus_message_append(made, "s", "text/plain");
        sd_bus_message_close_container(made);
        sd_bus_message_append(made, "b", 1);
        auto item = read_path(TRY(send(made)));
        // If the desktop wants to ask the user in a dialog first, it returns the path "/", and no secret is
        // stored.
        return item == "/" ? fail("the desktop's secrets are locked") : Result<>();
    }

    Result<std::string> find(const std::string& name) {
        auto item = TRY(item_of(name));
        auto reply = TRY(call(item.c_str(), item_interface, "GetSecret", "o", session.c_str()));
        const void *ignored = nullptr, *secret = nullptr;
        std::size_t none = 0, size = 0;
        sd_bus_message_enter_container(reply.get(), 'r', "oayays");
        sd_bus_message_skip(reply.get(), "o");
        sd_bus_message_read_array(reply.get(), 'y', &ignored, &none);
        if (sd_bus_message_read_array(reply.get(), 'y', &secret, &size) < 0) return fail("no such secret");
        return std::string(static_cast<const char*>(secret), size);
    }

    Result<> forget(const std::string& name) {
        auto item = TRY(item_of(name));
        TRY(call(item.c_str(), item_interface, "Delete", ""));
        return {};
    }

  private:
    Result<std::string> item_of(const std::string& name) {
        auto reply = TRY(call(root, service_interface, "SearchItems", "a{ss}", 2, "application",
                              program_identifier, "name", name.c_str()));
        sd_bus_message_enter_container(reply.get(), 'a', "o");
        auto item = read_path(reply);  // the first secret that is not locked
        return item == "/" ? fail("the desktop does not give the secret") : Result<std::string>(item);
    }

    static std::string read_path(const Message& message) {
        const char* path = nullptr;
        return sd_bus_message_read(message.get(), "o", &path) > 0 && path ? path : "/";
    }

    template <class... Arguments>
    Result<Message> call(const char* object, const char* interface, const char* member, const char* types,
                         Arguments... arguments) {
        sd_bus_message* question = nullptr;
        sd_bus_message_new_method_call(bus.get(), &question, service, object, interface, member);
        Message kept(question);
        if constexpr (sizeof...(arguments) > 0) sd_bus_message_append(question, types, arguments...);
        return send(question);
    }
    Result<Message> send(sd_bus_message* question) {
        sd_bus_error error = SD_BUS_ERROR_NULL;
        sd_bus_message* reply = nullptr;
        int done = sd_bus_call(bus.get(), question, 0, &error, &reply);
        std::string reason = error.message ? error.message : "no answer";
        sd_bus_error_free(&error);
        if (done < 0) return fail("the desktop's secrets: " + reason);
        return Message(reply);
    }

    std::unique_ptr<sd_bus, decltype([](sd_bus* opened) { sd_bus_flush_close_unref(opened); })> bus;
    std::string session;
};

class DesktopSecrets : public SecretStore {
  public:
    Result<> keep(const std::string& name, const std::string& secret) override {
        return TRY(Secrets::open()).keep(name, secret);
    }
    Result<std::string> find(const std::string& name) override { return TRY(Secrets::open()).find(name); }
    void forget(const std::string& name) override {
        if (auto secrets = Secrets::open()) (void)secrets->forget(name);
    }
};

}  // namespace

std::unique_ptr<SecretStore> make_secret_store() {
    return std::make_unique<DesktopSecrets>();
}

}  // namespace kq

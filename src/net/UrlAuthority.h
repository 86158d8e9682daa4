#pragma once

#include <string>
#include <string_view>

// The part of an address that says where, and as whom: me:p%40ss@example.org:8080
struct UrlAuthority {
    std::string User;      // plain, like the password: as %XX only in the address
    std::string Password;  // may be there without a user, or not be there with one
    std::string Host;      // an IPv6 address without its brackets
    std::string PortText;  // ":8080", or empty

    static UrlAuthority Parse(std::string_view text);  // odd input never fails: what is missing is empty
    bool HasLogin() const { return !User.empty() || !Password.empty(); }
    std::string HostText() const;  // with the brackets
};

#include "http/Text.h"

#include <gtest/gtest.h>

#include "runtime/Error.h"

using namespace TQsHttpParser;

TEST(HttpText, TakesAddressesApart) {
    struct Case {
        const char* url;
        std::vector<std::string> parts;  // scheme, user, password, host, port text, path, query, fragment
        int port;
    };
    for (const auto& [text, parts, port] : {
             Case{"http://me:pw@h:81/a/b.c;d?e=/f#g?h", {"http", "me", "pw", "h", ":81", "/a/b.c;d", "?e=/f", "#g?h"}, 81},
             Case{"host", {"", "", "", "host", "", "/", "", ""}, 80},
             Case{"host:8080/x", {"", "", "", "host", ":8080", "/x", "", ""}, 8080},
             Case{"http://m%65:p@s%3a:s%@[::1]:5/@", {"http", "me", "p@s::s%", "::1", ":5", "/@", "", ""}, 5},
             Case{"HTTPS://[::1]:5/?q", {"HTTPS", "", "", "::1", ":5", "/", "?q", ""}, 5},
             Case{"wss://h?q", {"wss", "", "", "h", "", "/", "?q", ""}, 443},
             Case{"/only/a/path", {"", "", "", "", "", "/only/a/path", "", ""}, 80},
             Case{"FTP://h/file", {"FTP", "", "", "h", "", "/file", "", ""}, 21},
             Case{"whois++://h", {"whois++", "", "", "h", "", "/", "", ""}, 63},
             Case{"unknown://h", {"unknown", "", "", "h", "", "/", "", ""}, 80},
         }) {
        const HttpUrl url = ParseURL(text);
        EXPECT_EQ((std::vector{url.Scheme, url.User, url.Password, url.Host, url.PortText, url.Path, url.Query, url.Fragment}),
                  parts);
        EXPECT_EQ(url.Port(), port);
    }
    EXPECT_THROW(ParseURL("http://h:x/").Port(), EConvertError);
}

TEST(HttpText, FollowsLinks) {
    const HttpUrl base = ParseURL("https://me:pw@h:81/a/b?c");
    for (const auto& [link, address] : {
             std::pair{"http://other/x", "http://other/x"},
             {"//other/x", "https://other/x"},
             {"/x?u=http://y", "https://h:81/x?u=http://y"},
             {"x", "https://h:81/a/x"},
             {"?x", "https://h:81/a/b?x"},
         }) {
        EXPECT_EQ(ResolveURL(base, link), address);
    }

    // The examples of RFC 3986.
    const HttpUrl example = ParseURL("http://a/b/c/d;p?q");
    for (const auto& [link, path] : {
             std::pair{"g", "/b/c/g"},
             {"./g", "/b/c/g"},
             {"g/", "/b/c/g/"},
             {"g?y/./x", "/b/c/g?y/./x"},
             {"#s", "/b/c/d;p?q#s"},
             {".", "/b/c/"},
             {"..", "/b/"},
             {"../g", "/b/g"},
             {"../..", "/"},
             {"../../../g", "/g"},
             {"/./g", "/g"},
             {"g..", "/b/c/g.."},
             {"./g/.", "/b/c/g/"},
             {"g;x=1/../y", "/b/c/y"},
         }) {
        EXPECT_EQ(ResolveURL(example, link), std::string("http://a") + path) << link;
    }
}

TEST(HttpText, KeepsLists) {
    EXPECT_EQ(Split("a;;b", ';'), (std::vector<std::string>{"a", "", "b"}));
    EXPECT_EQ(Split("of a; b;", ';'), (std::vector<std::string>{"of a", "b"}));
    EXPECT_TRUE(ContainsToken("upgrade", "keep-alive, Upgrade"));
    EXPECT_FALSE(ContainsToken("up", "keep-alive, Upgrade"));
    EXPECT_EQ(ReplaceToken("close", "close", ""), "");
    EXPECT_EQ(ReplaceToken("Keep-Alive, Upgrade", "keep-alive", "close"), "close, Upgrade");
    EXPECT_EQ(ReplaceToken("", "keep-alive", "keep-alive"), "keep-alive");
    EXPECT_EQ(ReplaceToken("Upgrade", "keep-alive", "keep-alive"), "Upgrade, keep-alive");
    EXPECT_EQ(ParseParameters(R"({realm="a, b=c", stale = FALSE ,qop="auth", alone})"),
              (NameValues{{"realm", "a, b=c"}, {"stale", "FALSE"}, {"qop", "auth"}, {"alone", ""}}));
}

TEST(HttpText, KeepsCookies) {
    using Cookies = std::vector<std::string>;
    for (const auto& [line, kept] : {
             std::pair{"b=3", Cookies{"a=1", "b=3"}},
             {" b = 3=4 ; Path=/; Secure", {"a=1", "b = 3=4"}},
             {"B=3; Max-Age=9; Expires=Thu, 01 Jan 1970 00:00:00 GMT", {"a=1", "b=2", "B=3"}},
             {"a=; Expires=Thu, 01-Jan-1970 00:00:01 GMT", {"b=2"}},
             {"a=deleted; max-age=0", {"b=2"}},
             {"c=deleted; Max-Age=-1", {"a=1", "b=2"}},
             {"a", {"a=1", "b=2"}},
             {"=3", {"a=1", "b=2"}},
             {"", {"a=1", "b=2"}},
         }) {
        Cookies cookies{"a=1", "b=2"};
        StoreCookie(cookies, line);
        EXPECT_EQ(cookies, kept) << line;
    }
}

TEST(HttpText, EncodesForms) {
    EXPECT_EQ(EncodeFormData({{"a b", "*-._?"}, {"é", "=&"}}), "a+b=*-._%3F&%C3%A9=%3D%26");
    EXPECT_EQ(UrlEncode("é€𝄞", &Encoding::GetEncoding(28591)), "%E9&#8364;&#119070;");
}

TEST(HttpText, ReadsDates) {
    const DateTime day = EncodeDateTime({1994, 11, 6, 8, 49, 37});
    for (const char* text : {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994",
                             "Dim, 6 nbre 1994 8.49.37", "6 Nov 1994 08:49:37 AM"}) {
        EXPECT_EQ(HttpDateStrToDateTime(text), day) << text;
    }
    for (const char* text : {"6 Nov 49 8:49:37 PM", "6 Nov 49 08:49:37PM", "Nov 6 8.49.37PM 2049"}) {
        EXPECT_EQ(HttpDateStrToDateTime(text), EncodeDateTime({2049, 11, 6, 20, 49, 37})) << text;
    }
    for (const char* text : {"", "yesterday", "Sun, 31 Feb 1994 08:49:37 GMT", "1 2 3"}) {
        EXPECT_EQ(HttpDateStrToDateTime(text), DateTime()) << text;
    }
    EXPECT_EQ(DateTimeToHttpDateStr(day), "Sun, 06 Nov 1994 08:49:37 GMT");
}

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "Documents.h"
#include "json/Bson.h"
#include "json/JsonDeserializer.h"
#include "json/JsonSerializer.h"
#include "json/JsonWriter.h"
#include "runtime/Text.h"

namespace {

Bytes FromHex(std::string_view hex) {
    Bytes bytes(hex.size() / 2);
    DecodeHex(hex, bytes);
    return bytes;
}

std::string Rewrite(std::string_view text) {
    const auto value = TJSONDeserializer::FromText(text);
    return value ? TJSONSerializer::ToText(*value) : "nothing";
}

// The text of what was raised, or of what was read.
template <class Read> std::string ResultOf(Read read) {
    try {
        const auto value = read();
        return value ? TJSONSerializer::ToText(*value) : "nothing";
    } catch (const JSONException& error) {
        return error.what();
    }
}

}  // namespace

TEST(JsonDocument, MeansTheSameToPython) {
    std::vector<std::string> judged;
    for (const std::string& text : AskPython("make-text")) {
        judged.push_back(text);
        judged.push_back(Rewrite(text));
        std::istringstream stream(text);
        EXPECT_EQ(TJSONSerializer::ToText(*TJSONDeserializer::FromStream(stream)), judged.back());
    }
    ASSERT_GT(judged.size(), 800u);
    for (const std::string& difference : AskPython("judge-text", judged)) ADD_FAILURE() << difference;
}

TEST(JsonDocument, EveryKindHasItsBytesAndItsText) {
    const auto answers = AskPython("make-bson");
    ASSERT_GT(answers.size(), 50u);
    for (std::size_t i = 0; i < answers.size(); i += 2) {
        const Bytes bson = FromHex(answers[i]);
        const std::string text = "{\"a\":" + answers[i + 1] + '}';
        const auto value = TJSONDeserializer::FromBinary(bson);
        EXPECT_EQ(TJSONSerializer::ToText(*value), text);
        EXPECT_EQ(TJSONSerializer::ToBinary(*value), bson) << text;

        const auto fromText = TJSONDeserializer::FromText(text);
        EXPECT_EQ(TJSONSerializer::ToText(*fromText), text);
        EXPECT_EQ(TJSONSerializer::ToBinary(*fromText), bson) << text;
    }
}

TEST(JsonDocument, GoesThroughTextAsItIs) {
    std::vector<std::string> judged;
    for (const std::string& hex : AskPython("make-documents")) {
        const Bytes bson = FromHex(hex);
        const auto value = TJSONDeserializer::FromBinary(bson);
        EXPECT_EQ(TJSONSerializer::ToBinary(*value), bson);
        judged.push_back(TJSONSerializer::ToText(*value));
        EXPECT_EQ(TJSONSerializer::ToBinary(*TJSONDeserializer::FromText(judged.back())), bson) << judged.back();
    }
    ASSERT_GT(judged.size(), 800u);
    for (const std::string& difference : AskPython("judge-documents", judged)) ADD_FAILURE() << difference;
}

TEST(JsonDocument, ReadsBsonDocumentsOneAfterAnother) {
    const auto first = TJSONDeserializer::FromText(R"({"a":")" + std::string(200'000, 'x') + "\"}");
    const Bytes bson = TJSONSerializer::ToBinary(*first);
    std::istringstream stream(std::string(AsText(bson)) + std::string("\5\0\0\0\0", 5));
    EXPECT_EQ(TJSONSerializer::ToBinary(*TJSONDeserializer::FromBinaryStream(stream)), bson);
    EXPECT_EQ(TJSONSerializer::ToText(*TJSONDeserializer::FromBinaryStream(stream)), "{}");
    EXPECT_THROW(TJSONDeserializer::FromBinaryStream(stream), JSONException);
}

TEST(JsonDocument, IsReadLeniently) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {" \n", "nothing"},
        {"// comment\n1", "nothing"},
        {"'single'", "nothing"},
        {"1 2", "1"},
        {"{a:1 \"b\":TRUE,,\"a\":Null,}", R"({"a":1,"b":true,"a":null})"},
        {"[1 word,,-2.5e+7]", R"([1,"word",-2.5e+7])"},
        {R"({"q\"\u0041":"\u0041\t\ud834\udd1e\ud834x\u12"})", "{\"q\\\"\\u0041\":\"A\\t𝄞\uFFFDx\\\\u12\"}"},
        {R"({"$OID" : "00ff0102030405060708090a"})", R"({"$oid":"00FF0102030405060708090A"})"},
        {R"({"$date":"2020-01-02"})", R"({"$date":"2020-01-02 00:00:00.000"})"},
        {R"({"$date":"2020-01-02T03:04:05.12Z"})", R"({"$date":"2020-01-02 03:04:05.120"})"},
        {R"({"$other":1})", R"({"$other":1})"},
        {R"({"$timestamp":{"t":-1,"i":2}})", R"({"$timestamp":{"t":-1,"i":2}})"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(Rewrite(text), expected) << text;
}

TEST(JsonDocument, RefusesWhatIsMalformed) {
    const std::pair<std::string, std::string_view> texts[] = {
        {R"({"a":1)", "Invalid Object"},
        {R"({"a" 1})", "Invalid Object"},
        {R"({"a":1])", "Invalid Object"},
        {R"({"a":})", "Invalid value"},
        {"[1", "Invalid Array"},
        {"[1}", "Invalid Array"},
        {"[:]", "Invalid value"},
        {R"(["a\"])", "Invalid Array"},
        {R"({{"a":1}:2})", "Invalid Object"},
        {std::string(513, '['), "The document is nested too deeply"},
    };
    for (const auto& [text, error] : texts) {
        EXPECT_EQ(ResultOf([&] { return TJSONDeserializer::FromText(text); }), error) << text;
    }

    constexpr std::string_view badLength = "A length in the BSON document does not fit its data";
    const std::pair<std::string_view, std::string_view> bsons[] = {
        {"", badLength},
        {"0500000000", "{}"},
        {"0400000000", badLength},
        {"ffffff7f00", badLength},
        {"0d00000002610000000000"
         "00",
         badLength},                                // a text without its zero byte
        {"0e000000026100ffffffff0000", badLength},  // a negative length
        {"0e000000056100ffffff7f0000", badLength},  // beyond the end
        {"0e0000000e6100020000007800"
         "00",
         "Invalid Object"},                                                                  // a symbol
        {"10000000096100ff27d3ed7cc7ffff00", "A date in JSON lies in the years 1 to 9999"},  // the last millisecond of 1 BC
        {"0900000008610002"
         "00",
         R"({"a":false})"},
    };
    for (const auto& [hex, expected] : bsons) {
        EXPECT_EQ(ResultOf([&] { return TJSONDeserializer::FromBinary(FromHex(hex)); }), expected) << hex;
    }

    TVkJSONObject object;
    object.AddPair(std::string("a\0b", 3), std::make_unique<TVkJSONNull>());
    EXPECT_THROW(TJSONSerializer::ToBinary(object), JSONException);
    object.RemovePair(object.Pairs()[0]);
    object.AddPair("a", std::make_unique<TVkJSONDecimal128>("1.2.3"));
    EXPECT_THROW(TJSONSerializer::ToBinary(object), JSONException);
    EXPECT_THROW(TJSONSerializer::ToBinary(*TJSONDeserializer::FromText("[18446744073709551616]")), JSONException);
    EXPECT_THROW(TJSONSerializer::ToBinary(TVkJSONInt32(1)), JSONException);
}

// Each is an object like any other, in BSON too, and stays one on the way back.
TEST(JsonDocument, OnlyWholeSpecialFormsAreSpecial) {
    for (const std::string text : {
             R"({"$ref":"#\/definitions\/name"})",
             R"({"$ref":"a","$id":"b"})",
             R"({"$id":"00FF0102030405060708090A","$ref":"a"})",
             R"({"$date":1})",
             R"({"$date":"yesterday"})",
             R"({"$date":"3:04"})",
             R"({"$date":"02-01-03"})",
             R"({"$date":"2020-01-02T03:04:05+02:00"})",  // never another moment
             R"({"$date":"2020-01-02","zone":"UTC"})",
             R"({"$oid":"00FF"})",
             R"({"$oid":{"$oid":""}})",
             R"({"$numberLong":5})",
             R"({"$numberLong":"18446744073709551616"})",
             R"({"$numberDecimal":"1.2.3"})",
             R"({"$numberDecimal":"1","x":2})",
             R"({"$regex":"a"})",
             R"({"$timestamp":{"i":1,"t":2}})",
             R"({"$binary":"Whose?","$type":"0"})",
             R"({"$binary":"AA==","$type":"256"})",
             R"({"$undefined":false})",
             R"({"$minkey":2})",
             R"({"$code":1})",
             R"({"$code":"f","$scope":1})",
             R"({"$code":"f","x":1})",
             R"({"$scope":{}})",
             R"({"":{"":1}})",
         }) {
        const auto value = TJSONDeserializer::FromText(text);
        EXPECT_EQ(value->Tag, TVkJSONTag::jtObject) << text;
        EXPECT_EQ(TJSONSerializer::ToText(*value), text);
        EXPECT_EQ(TJSONSerializer::ToText(*TJSONDeserializer::FromBinary(TJSONSerializer::ToBinary(*value))), text);
    }
    EXPECT_EQ(Rewrite(R"({"$numberLong":"18446744073709551615"})"), R"({"$numberLong":"18446744073709551615"})");
    const std::string id = "00FF0102030405060708090A";
    for (const std::string& text : {id, '"' + id + '"', R"({ "$oid" : ")" + LowerAscii(id) + "\" }"}) {
        EXPECT_EQ(ObjectIdToString(ObjectIdFromString(text)), id);
        EXPECT_THROW(ObjectIdFromString(text + '0'), JSONException);
    }
}

TEST(JsonDocument, ByteOrderMarksAreNoPartOfIt) {
    const std::string mark = "\xEF\xBB\xBF";
    for (const std::string text : {"{\"a\":1}", "true", "12", "\"\uFEFF\"", ""}) {
        std::istringstream stream("x" + mark + text);
        stream.get();
        const std::string expected = text.empty() ? "nothing" : text;
        EXPECT_EQ(ResultOf([&] { return TJSONDeserializer::FromStream(stream); }), expected);
        EXPECT_EQ(Rewrite(mark + text), expected);
    }
    EXPECT_THROW(Rewrite(std::string("\xFF\xFE{\0}\0", 6)), Exception);  // UTF-16
}

// Damaged documents end in an exception or in some value, never elsewhere.
TEST(JsonDocument, SurvivesDamage) {
    std::vector<std::string> documents;
    std::string whole = "{";
    const auto answers = AskPython("make-bson");
    for (std::size_t i = 0; i < answers.size(); i += 2) {
        documents.emplace_back(AsText(FromHex(answers[i])));
        whole += "\"k" + std::to_string(i) + "\":" + answers[i + 1] + ',';
    }
    documents.push_back(whole + '}');
    documents.emplace_back(AsText(TJSONSerializer::ToBinary(*TJSONDeserializer::FromText(documents.back()))));

    std::mt19937 random(3);
    int read = 0, refused = 0;
    for (int round = 0; round < 20'000; ++round) {
        std::string damaged = documents[random() % documents.size()];
        for (int changes = 1 + random() % 3; changes > 0; --changes)
            damaged[random() % damaged.size()] = static_cast<char>(random());
        if (random() % 2) damaged.resize(random() % damaged.size());
        for (bool binary : {false, true}) {
            try {
                const auto value =
                    binary ? TJSONDeserializer::FromBinary(AsBytes(damaged)) : TJSONDeserializer::FromText(damaged);
                ++read;
                if (value) TJSONSerializer::ToText(*value);
            } catch (const Exception&) {
                ++refused;
            }
        }
    }
    EXPECT_GT(read, 1000);
    EXPECT_GT(refused, 1000);
}

TEST(JsonDocument, DecimalsAreExact) {
    const auto answers = AskPython("make-decimals");
    ASSERT_GT(answers.size(), 1500u);
    for (std::size_t i = 0; i + 2 < answers.size(); i += 3) {
        const auto decimal = StringToDecimal128(answers[i]);
        EXPECT_EQ(decimal.has_value(), !answers[i + 1].empty()) << answers[i];
        if (!decimal) continue;
        EXPECT_EQ(BytesToHex(std::as_bytes(std::span(&*decimal, 1))), answers[i + 1]) << answers[i];
        EXPECT_EQ(Decimal128ToString(*decimal), answers[i + 2]);
    }
    EXPECT_EQ(Decimal128ToString({1, 3ull << 61 | 6179ull << 47}), "0E3");  // a significand beyond 34 digits
}

TEST(JsonDocument, GoesStraightIntoAStream) {
    const auto value =
        TJSONDeserializer::FromText(R"({"a":[1,"x",{"$numberLong":"5"}],"b":false,"c":{"$code":"f","$scope":{"n":1}}})");
    const std::string text = TJSONSerializer::ToText(*value), bson(AsText(TJSONSerializer::ToBinary(*value)));
    std::ostringstream stream;
    TJSONSerializer::ToStream(*value, stream);
    TJSONSerializer::ToBinary(*value, stream);
    EXPECT_EQ(stream.str(), text + bson);
    TJSONTextWriter::Paths paths;
    EXPECT_EQ(TJSONTextWriter::CalcSize(*value, &paths),
              static_cast<std::int32_t>(text.size()));  // of texts without escapes it is exact
    EXPECT_EQ(value->Size, static_cast<std::int32_t>(text.size()));
    ASSERT_EQ(paths.size(), 9u);  // all but the root
    EXPECT_EQ(paths[0].first, "a.0");
    EXPECT_EQ(paths[6].first, "c.scope.n");
    EXPECT_EQ(TJSONBinaryWriter::CalcSize(*value), static_cast<std::int32_t>(bson.size()));
    EXPECT_EQ(value->Size, static_cast<std::int32_t>(bson.size()));

    stream.setstate(std::ios::failbit);
    EXPECT_THROW(TJSONSerializer::ToStream(*value, stream), Exception);

    auto deep = std::make_unique<TVkJSONArray>();
    for (int i = 0; i < 512; ++i) {
        auto around = std::make_unique<TVkJSONArray>();
        around->AddElement(std::move(deep));
        deep = std::move(around);
    }
    EXPECT_THROW(TJSONSerializer::ToText(*deep), JSONException);  // nobody could read it
    EXPECT_THROW(TJSONSerializer::ToBinary(*deep), JSONException);
    EXPECT_EQ(TJSONSerializer::ToText(*deep->Elements()[0]).size(), 1024u);

    TVkJSONObject unfit;  // bytes alone have no form in BSON
    unfit.AddPair("a", std::make_unique<TVkJSONBytes>(Bytes(2)));
    EXPECT_THROW(TJSONSerializer::ToBinary(unfit), Exception);
}

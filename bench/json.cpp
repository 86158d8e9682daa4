// Times reading and writing a JSON document. bench/compare_json.py runs it beside Python's own json.
#include <chrono>
#include <fstream>
#include <iostream>
#include <iterator>

#include "json/JsonDeserializer.h"
#include "json/JsonSerializer.h"

int main(int, char** arguments) {
    std::ifstream file(arguments[1], std::ios::binary);
    const std::string text{std::istreambuf_iterator<char>(file), {}};

    auto start = std::chrono::steady_clock::now();
    // The clock starts again after the printing, so the output isn't counted in the next step.
    const auto lap = [&](const char* name) {
        const auto now = std::chrono::steady_clock::now();
        std::cout << name << ' ' << std::chrono::duration<double>(now - start).count() << '\n';
        start = std::chrono::steady_clock::now();
    };
    auto value = TJSONDeserializer::FromText(text);
    lap("read");
    const std::string written = TJSONSerializer::ToText(*value);
    lap("write");
    const Bytes bson = TJSONSerializer::ToBinary(*value);
    lap("write-bson");
    // Freed here to get a time of its own. Otherwise the assignment below would destroy the old
    // document within "read-bson".
    value.reset();
    lap("free");
    // Reads what ToBinary has just written, so both formats carry the same document.
    value = TJSONDeserializer::FromBinary(bson);
    lap("read-bson");
}

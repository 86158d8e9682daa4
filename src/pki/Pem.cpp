/*
 * Looks for begin marks that start a line, finds the end line with the same label and collects the
 * parts between. The blocks are views into the given text, so the text must outlive them.
 */
#include "pki/Pem.h"

#include <string>

#include "crypto/Base64.h"
#include "crypto/QsError.h"

std::vector<PemBlock> ReadPem(std::string_view text) {
    constexpr std::string_view begin = "-----BEGIN ", end = "-----END ", dashes = "-----", byteOrderMark = "\xEF\xBB\xBF";
    std::vector<PemBlock> blocks;
    std::size_t blockEnd = 0;  // of the last one: files that are joined may lack a line end there
    for (std::size_t at = 0; (at = text.find(begin, at)) != text.npos;) {
        // Empty when a block follows the last one directly, and then the mark counts although no
        // line end comes before it.
        std::string_view before = text.substr(blockEnd, at - blockEnd);
        if (before.ends_with(byteOrderMark)) before.remove_suffix(byteOrderMark.size());  // of editors on Windows
        if (!before.empty() && before.back() != '\n' && before.back() != '\r') {          // a mention inside a line
            at += begin.size();
            continue;
        }
        const std::size_t label = at + begin.size(), labelEnd = text.find(dashes, label);
        if (labelEnd == text.npos) throw EQsError(TQsErrorCode::seWrongDataFormat);
        const std::size_t body = labelEnd + dashes.size(), bodyEnd = text.find(end, body);
        const std::string_view name = text.substr(label, labelEnd - label);
        // When no end was found this sum wraps around, but the next check raises before it is
        // used.
        blockEnd = bodyEnd + end.size() + name.size() + dashes.size();
        // The first end mark behind the body decides. If its label differs, the text is refused
        // instead of searched further.
        if (bodyEnd == text.npos || !text.substr(bodyEnd + end.size()).starts_with(std::string(name).append(dashes))) {
            throw EQsError(TQsErrorCode::seWrongDataFormat);
        }
        blocks.push_back({text.substr(at, blockEnd - at), name, text.substr(body, bodyEnd - body)});
        at = blockEnd;
    }
    return blocks;
}

SecretBytes DecodeSecretBase64(std::string_view text) {
    Bytes decoded = TBase64::Decode(text);
    SecretBytes secret(decoded.begin(), decoded.end());
    // Decode returns ordinary Bytes, so they are wiped once the secret copy exists.
    Wipe(decoded);
    return secret;
}

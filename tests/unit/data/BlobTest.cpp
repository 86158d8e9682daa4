/*
 * Tests TBlob: writing, cutting and reading bytes, going back to a saved state, changing between
 * UTF-8 and UTF-16, and copying from and to streams. A long run of random steps compares it with a
 * plain string, and the other tests pin down single rules, such as the difference between null and
 * empty. After EnableRollback, Commit makes the current content the one that Cancel brings back.
 */
#include "data/Blob.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "runtime/Error.h"
#include "unit/runtime/ErrorOf.h"

namespace {

std::string Text(TBlob& blob) { return std::string(AsText(blob.GetAsBytes())); }

TEST(Blob, BehavesLikeAString) {
    // The fixed seed makes a failure repeatable, and the step number printed with it tells where
    // to stop.
    std::mt19937 random(1);
    TBlob blob;
    std::string model, saved;
    blob.EnableRollback();
    for (int step = 0; step < 5000; ++step) {
        const std::size_t position = random() % 60;
        const std::string text(random() % 20, static_cast<char>('a' + random() % 26));
        switch (random() % 5) {
            case 0:
                blob.Truncate(position);
                model = model.substr(0, position);
                break;
            case 1:
                blob.Commit();
                saved = model;
                break;
            case 2:
                blob.Cancel();
                model = saved;
                break;
            default:
                blob.Write(position, AsBytes(text));
                // A write beyond the end is moved to the end and leaves no gap: "abc" with "xx"
                // written at 50 becomes "abcxx". Inside the text it replaces as many bytes as it
                // brings and lengthens the text if needed.
                model.replace(std::min(position, model.size()), text.size(), text);
                break;
        }
        ASSERT_EQ(Text(blob), model) << step;
        Bytes part(10);
        const std::size_t count = blob.Read(position, part);
        // Only the first count bytes of part are filled. The check of the position is needed
        // because substr throws for one beyond the end, where Read must give nothing.
        ASSERT_EQ(AsText(part).substr(0, count), position < model.size() ? model.substr(position, 10) : "") << step;
    }
}

TEST(Blob, NullAndEmpty) {
    TBlob blob;
    EXPECT_TRUE(blob.IsNull());
    // Writing no bytes still turns null into an empty value, and Cancel has to bring back exactly
    // that state after Clear.
    blob.Write(0, {});
    EXPECT_FALSE(blob.IsNull());
    blob.EnableRollback();
    blob.Clear();
    EXPECT_TRUE(blob.IsNull());
    blob.Cancel();
    EXPECT_FALSE(blob.IsNull());
    EXPECT_EQ(blob.GetSize(), 0U);
}

TEST(Blob, UnicodeText) {
    TBlob blob;
    blob.SetAsString("é€😀");
    // The three characters take 2 + 3 + 4 bytes in UTF-8 and 2 + 2 + 4 in UTF-16. Changing the
    // width converts what is stored and not just the flag.
    EXPECT_EQ(blob.GetSize(), 9U);
    blob.SetIsUnicode(true);
    EXPECT_EQ(blob.GetSize(), 8U);
    EXPECT_EQ(blob.GetAsString(), "é€😀");
    EXPECT_EQ(blob.GetAsWideString(), u"é€😀");
    blob.SetIsUnicode(false);
    EXPECT_EQ(Text(blob), "é€😀");
    EXPECT_EQ(blob.GetAsWideString(), u"é€😀");
}

TEST(Blob, FindsPositionsOfTheOtherWidth) {
    TBlob ansi, wide(true);
    ansi.SetAsString("é€😀");
    wide.SetAsString("é€😀");
    EXPECT_EQ(ansi.GetWideSize(), 8U);
    EXPECT_EQ(wide.GetAnsiSize(), 9U);
    // Positions count bytes in both widths. The end of the second character is at 2 + 3 = 5 in
    // UTF-8 and at 2 + 2 = 4 in UTF-16.
    for (const auto& [ansiPosition, widePosition] : {std::pair{0U, 0U}, {2U, 2U}, {5U, 4U}, {9U, 8U}}) {
        EXPECT_EQ(wide.AnsiToUniPos(ansiPosition), widePosition);
        EXPECT_EQ(ansi.UniToAnsiPos(widePosition), ansiPosition);
    }
    // Position 6 falls inside the last character in either width, and 10 lies beyond both ends.
    for (const auto inside : {6U, 10U}) {
        EXPECT_EQ(ErrorOf([&] { wide.AnsiToUniPos(inside); }), "Invalid BLOB position");
        EXPECT_EQ(ErrorOf([&] { ansi.UniToAnsiPos(inside); }), "Invalid BLOB position");
    }
    // Each function belongs to one width and asserts that the blob has it.
    EXPECT_THROW(ansi.AnsiToUniPos(0), EAssertionFailed);
    EXPECT_THROW(wide.GetWideSize(), EAssertionFailed);
}

TEST(Blob, ShowsWhatItWas) {
    TBlob blob;
    blob.SetAsString("before");
    EXPECT_FALSE(blob.HasRollback());
    // Has no effect as long as there is no saved state to show.
    blob.SetUseRollback(true);
    EXPECT_FALSE(blob.GetUseRollback());

    blob.EnableRollback();
    blob.SetIsUnicode(true);
    blob.SetAsString("after");
    EXPECT_TRUE(blob.HasRollback());
    // The first argument picks the saved state instead of the current one; a false second argument
    // gives a copy without content.
    EXPECT_EQ(blob.Clone(true)->GetAsString(), "before");
    EXPECT_EQ(blob.Clone()->GetAsString(), "after");
    EXPECT_TRUE(blob.Clone(false, false)->IsNull());
    blob.SetUseRollback(true);
    EXPECT_EQ(Text(blob), "before");
    blob.SetUseRollback(false);
    EXPECT_EQ(blob.GetAsString(), "after");

    blob.Cancel();  // brings the kind of text back, too
    EXPECT_EQ(Text(blob), "before");
    EXPECT_FALSE(blob.IsUnicode() || blob.HasRollback());
}

TEST(Blob, CopiesFromAndToStreams) {
    const std::string text = std::string(70'000, 'x') + "end";
    std::stringstream in(text), out, empty;
    TBlob blob;
    // LoadFromStream must go back to the beginning, as the whole text is expected although five
    // bytes were skipped.
    in.seekg(5);
    blob.LoadFromStream(in);
    blob.SaveToStream(out);
    EXPECT_EQ(out.str(), text);
    // One byte more than the 70,003 of the text: growing fills up with a zero.
    blob.SetSize(70'004);
    EXPECT_EQ(Text(blob), text + '\0');
    blob.SetSize(1);
    EXPECT_EQ(Text(blob), "x");
    blob.LoadFromStream(empty);
    EXPECT_TRUE(blob.IsNull());
}

}  // namespace

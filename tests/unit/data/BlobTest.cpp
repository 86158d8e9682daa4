#include "data/Blob.h"

#include <gtest/gtest.h>

#include <random>

namespace {

std::string Text(TBlob& blob) { return std::string(AsText(blob.GetAsBytes())); }

TEST(Blob, BehavesLikeAString) {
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
                model.replace(std::min(position, model.size()), text.size(), text);
                break;
        }
        ASSERT_EQ(Text(blob), model) << step;
        Bytes part(10);
        const std::size_t count = blob.Read(position, part);
        ASSERT_EQ(AsText(part).substr(0, count), position < model.size() ? model.substr(position, 10) : "") << step;
    }
}

TEST(Blob, NullAndEmpty) {
    TBlob blob;
    EXPECT_TRUE(blob.IsNull());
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
    EXPECT_EQ(blob.GetSize(), 9U);
    blob.SetIsUnicode(true);
    EXPECT_EQ(blob.GetSize(), 8U);
    EXPECT_EQ(blob.GetAsString(), "é€😀");
    blob.SetIsUnicode(false);
    EXPECT_EQ(Text(blob), "é€😀");
}

}  // namespace

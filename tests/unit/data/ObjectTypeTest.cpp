#include "data/ObjectType.h"

#include <gtest/gtest.h>

#include "runtime/Error.h"

namespace {

TEST(ObjectType, Paths) {
    const auto city = New<TObjectType>(), person = New<TObjectType>();
    city->Attributes = {{.Name = "Name"}, {.Name = "ÜBER"}};
    person->Attributes = {{.Name = "ID"}, {.Name = "City", .ObjectType = city}};

    EXPECT_EQ(person->FindPath("id"), std::vector<std::size_t>{0});
    EXPECT_EQ(person->FindPath(" city.über "), (std::vector<std::size_t>{1, 1}));
    EXPECT_EQ(&person->AttributeByName("CITY.name"), city->Attributes.data());
    for (const std::string path : {"", "x", "id.x", "city.x", "city.name.x", "100%s"}) {
        try {
            person->AttributeByName(path);
            ADD_FAILURE() << path;
        } catch (const Exception& error) {
            EXPECT_EQ(error.what(), "Attribute " + path + " not found");
        }
    }
}

}  // namespace

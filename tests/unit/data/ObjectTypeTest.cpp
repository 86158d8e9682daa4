/*
 * Attributes of nested object types are looked up by dotted path, without regard to case, also for
 * non-ASCII letters. FindPath gives the index at each level, AttributeByName the attribute or an
 * exception, and FindAttribute the attribute or null.
 */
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
    // The last path holds a format specifier, which has to reach the message unchanged.
    for (const std::string path : {"", "x", "id.x", "city.x", "city .name", "city.name.x", "100%s"}) {
        try {
            person->AttributeByName(path);
            ADD_FAILURE() << path;
        } catch (const Exception& error) {
            EXPECT_EQ(error.what(), "Attribute " + path + " not found");
        }
    }
}

TEST(ObjectType, Subscripts) {
    const auto item = New<TObjectType>(), list = New<TObjectType>(), order = New<TObjectType>();
    item->Attributes = {{.Name = "Name"}};
    list->Attributes = {{.Name = "ELEMENT", .ObjectType = item}};
    order->Attributes = {{.Name = "No"}, {.Name = "Items", .ObjectType = list}};

    // The number in a subscript does not choose anything: -3 and 3 both lead through the single
    // ELEMENT attribute to the item type. Without a subscript, "items.name" finds nothing.
    EXPECT_EQ(order->FindAttribute("items[-3].name"), item->Attributes.data());
    EXPECT_EQ(order->FindAttribute(" items[ 3 ].name "), item->Attributes.data());
    EXPECT_EQ(order->FindAttribute("items[3]"), list->Attributes.data());
    EXPECT_EQ(list->FindAttribute("[0].name"), item->Attributes.data());
    for (const std::string path : {"no[1]", "items[x]", "items[3", "items[3].", "items[].name", "items.name"}) {
        EXPECT_EQ(order->FindAttribute(path), nullptr) << path;
    }
}

}  // namespace

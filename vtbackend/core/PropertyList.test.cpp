/*
 * Exercises a keyed property list through a subclass that records every notification as a pair of
 * key text and paths. The tests set, read and remove nested values, and several then compare the
 * record with the exact sequence expected, so a missing, extra or reordered notification fails.
 * Suspension is tried by direct calls and by scoped suspender objects, which report when they are
 * destroyed. The last test carries a list through its JSON text into a second one.
 */
#include "vtbackend/core/PropertyList.h"

#include <gtest/gtest.h>

#include <functional>

using namespace vidavad;
using vtb::PropertyList;
using vtb::PropertyListSignalSuspender;

namespace {

const PropertyList::Key kClip("Clip"), kGain("Gain");

class ListedProperties : public PropertyList {
public:
    using PropertyList::SetProperties;

    std::vector<std::pair<UTF8String, Paths>> changes;
    // Called after the entry is recorded, so what a listener causes is recorded behind it.
    std::function<void()> onChange;

private:
    void NotifyPropertyChanged(const Key& inKey, const Paths& inPaths) override {
        changes.emplace_back(inKey.AsUTF8(), inPaths);
        if (onChange) onChange();
    }
};

using Changes = decltype(ListedProperties::changes);

}  // namespace

TEST(PropertyList, NestedValuesLieInChildLists) {
    ListedProperties list;
    std::int32_t value = 0;
    double real = 0;
    EXPECT_FALSE(list.GetNestedProperty(kClip, "a.b", value, "."));
    // The stored type counts: this 32-bit integer cannot be read back as a double below.
    EXPECT_TRUE(list.SetNestedProperty(kClip, "a.b", std::int32_t(5), "."));
    // A lone separator drops empty parts, so "a..b." leads to the same value as "a.b".
    EXPECT_TRUE(list.GetNestedProperty(kClip, "a..b.", value, "."));
    EXPECT_EQ(value, 5);
    EXPECT_FALSE(list.GetNestedProperty(kClip, "a.b", real, "."));
    EXPECT_FALSE(list.GetNestedProperty(kClip, "a.b.c", value, "."));
    EXPECT_FALSE(list.GetNestedProperty(kGain, "a.b", value, "."));
    // Splits into "a", "", "", "c", since the empty text between neighbouring separators becomes a
    // key too; hence the two unnamed lists below.
    EXPECT_TRUE(list.SetNestedProperty(kClip, "a/./c", true, "/."));  // among several, repetitions count

    bool found = false;
    const proplist::PropList* a = list.GetProperty(kClip, found).GetSubList("a");
    ASSERT_TRUE(found && a);
    EXPECT_TRUE(a->HasValue("b"));
    EXPECT_TRUE(a->GetSubList("") && a->GetSubList("")->GetSubList("")->HasValue("c"));
    EXPECT_TRUE(list.GetProperty(kGain, found).IsEmpty());
    EXPECT_FALSE(found);
}

TEST(PropertyList, EveryChangeIsToldOnce) {
    ListedProperties list;
    list.SetNestedProperty(kClip, "a.b", 1.5, ".");
    EXPECT_FALSE(list.RemoveNestedProperty(kClip, "a.missing", "."));  // the path exists, so it is told
    // There is no list x, so this attempt leaves no entry in the record.
    EXPECT_FALSE(list.RemoveNestedProperty(kClip, "x.missing", "."));
    EXPECT_TRUE(list.RemoveNestedProperty(kClip, "a.b", "."));
    EXPECT_FALSE(list.RemoveProperty(kGain));
    EXPECT_TRUE(list.RemoveProperty(kClip));
    EXPECT_EQ(list.changes, (Changes{{"Clip", {"a.b"}}, {"Clip", {"a.missing"}}, {"Clip", {"a.b"}}, {"Clip", {""}}}));
}

TEST(PropertyList, APartOfTheListCanBecomeAPropertyOfIt) {
    ListedProperties list;
    list.SetNestedProperty(kClip, "a.b", true, ".");
    bool found = false;
    // The new value is a child of the value that it replaces, so it must not vanish with the old
    // tree.
    list.SetProperty(kClip, *list.GetProperty(kClip, found).GetSubList("a"));
    EXPECT_TRUE(list.GetProperty(kClip, found).HasValue("b"));
}

TEST(PropertyList, ASuspendedKeyTellsOnceAtTheEnd) {
    ListedProperties list;
    EXPECT_FALSE(list.SuspendSignaling({}));
    EXPECT_TRUE(list.SuspendSignaling(kClip) && list.SuspendSignaling(kClip));
    list.SetNestedProperty(kClip, "a", true, ".");
    list.SetNestedProperty(kGain, "b", true, ".");
    EXPECT_EQ(list.changes, (Changes{{"Gain", {"b"}}}));
    // One call ends both suspensions, and the paths told are the ones passed here, not the "a"
    // that changed.
    EXPECT_TRUE(list.ResumeSignaling(true, kClip, {"x", "y"}));
    EXPECT_EQ(list.changes.back(), (Changes::value_type{"Clip", {"x", "y"}}));
    EXPECT_FALSE(list.IsSignalingSuspended(kClip));

    list.changes.clear();
    list.SuspendSignaling(kClip);
    EXPECT_FALSE(list.ResumeSignaling(true, kClip, {}));  // nothing changed
    list.SuspendSignaling(kClip);
    list.SetNestedProperty(kClip, "a", false, ".");
    // With false the pending change is dropped untold.
    EXPECT_FALSE(list.ResumeSignaling(false, kClip, {}));
    EXPECT_TRUE(list.changes.empty());
}

TEST(PropertyList, NestedSuspendersTellOfAllTheirPaths) {
    boost::intrusive_ptr<ListedProperties> list(new ListedProperties);
    {
        // This one passes false and the inner one true; the change is still told, with the paths
        // of both.
        PropertyListSignalSuspender outer(list, false, kClip, "x");
        {
            PropertyListSignalSuspender inner(list, true, kClip, "y");
            list->SetNestedProperty(kClip, "a", true, ".");
        }
        EXPECT_TRUE(list->changes.empty());
    }
    EXPECT_EQ(list->changes, (Changes{{"Clip", {"x", "y"}}}));
}

TEST(PropertyList, AListenerMaySuspendTheKeyThatItHearsOf) {
    boost::intrusive_ptr<ListedProperties> list(new ListedProperties);
    list->onChange = [&] {
        list->onChange = {};
        PropertyListSignalSuspender again(list, true, kClip, "z");
        list->SetNestedProperty(kClip, "a", false, ".");
    };
    {
        PropertyListSignalSuspender suspender(list, true, kClip, "x");
        list->SetNestedProperty(kClip, "a", true, ".");
    }
    EXPECT_EQ(list->changes, (Changes{{"Clip", {"x"}}, {"Clip", {"z"}}}));
}

TEST(PropertyList, TheJsonFormKeepsValuesAndTypes) {
    ListedProperties list, copy;
    UTF16String json = u"untouched";
    EXPECT_FALSE(list.GetSerializedProperties(json));
    EXPECT_EQ(json, u"untouched");
    // This is 2^53 + 1, which no double can hold, so a way through floating point would change the
    // last digit.
    list.SetNestedProperty(kClip, "position", std::int64_t(9007199254740993), ".");
    list.SetNestedProperty(kClip, "name", UTF16String(u"\u00DC \"1\""), ".");
    ASSERT_TRUE(list.GetSerializedProperties(json));

    EXPECT_TRUE(copy.SetPropertiesFromJson(json));
    EXPECT_EQ(copy.changes, (Changes{{"root", {""}}}));
    // Empty, cut short, an array, a bare text and a number too large for a double.
    for (const char16_t* bad : {u"", u"{", u"[1]", u"\"text\"", u"{\"Clip\": 1e999}"}) {
        EXPECT_FALSE(copy.SetPropertiesFromJson(bad)) << UTF16String(bad).size();
    }
    EXPECT_TRUE(copy.SetPropertiesFromJson(u"{}"));  // accepted and ignored
    std::int64_t position = 0;
    UTF16String name;
    EXPECT_TRUE(copy.GetNestedProperty(kClip, "position", position, ".") &&
                copy.GetNestedProperty(kClip, "name", name, "."));
    EXPECT_EQ(position, 9007199254740993);
    EXPECT_EQ(name, u"\u00DC \"1\"");
    // Still one entry: the refused texts and "{}" neither told of a change nor, as read above,
    // replaced the values.
    EXPECT_EQ(copy.changes.size(), 1u);
}

#include "Files.h"

#include "Platform/zXml.h"

#include <limits>
#include <string>

namespace {

class XmlTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(zXml_Construct(xml.out(), nullptr), 1);
        ASSERT_EQ(zXml_Root(xml), nullptr);
        ASSERT_EQ(zXml_AddItem(xml, nullptr, "Configuration", &root), 1);
    }
    void saveAndLoad() {
        ASSERT_EQ(zXml_Save(xml, "test.xml"), 1);
        ASSERT_EQ(zXml_Load(xml.out(), "test.xml", nullptr), 1);
        root = zXml_Root(xml);
    }
    void parse(const char* text) {
        Owned<zString> string;
        ASSERT_EQ(zString_Construct(string.out(), text, nullptr), 1);
        ASSERT_EQ(zXml_FromString(xml.out(), string, nullptr), 1) << text;
        root = zXml_Root(xml);
    }

    Owned<zXml> xml;
    zXmlItem* root = nullptr;
};

TEST_F(XmlTest, TheLastNameOfAKeyIsAppendedAndTheOthersAreFound) {
    EXPECT_EQ(zXml_SetChild64f(xml, root, "Sensor\\RangeY", 100), 1);
    EXPECT_EQ(zXml_SetChild64f(xml, root, "Sensor\\RangeY", -50), 1);
    EXPECT_EQ(zXml_SetChild32s(xml, root, "Sensor\\Field\\Width", 7), 1);
    saveAndLoad();

    ASSERT_EQ(zXml_ChildCount(xml, root), 1);
    zXmlItem* sensor = zXml_Child(xml, root, "Sensor");
    ASSERT_EQ(zXml_ChildCount(xml, sensor), 3);
    z64f range = 0, start = 0;
    z32s width = 0;
    EXPECT_EQ(zXml_Child64f(xml, root, "Sensor\\RangeY", &range), 1);
    EXPECT_EQ(zXml_Item64f(xml, zXml_NextSibling(xml, zXml_Child(xml, sensor, "RangeY")), &start), 1);
    EXPECT_EQ(zXml_Item32s(xml, zXml_Child(xml, zXml_ChildAt(xml, sensor, 2), "Width"), &width), 1);
    EXPECT_EQ(range, 100);
    EXPECT_EQ(start, -50);
    EXPECT_EQ(width, 7);
    EXPECT_EQ(zXml_ChildAt(xml, sensor, 3), nullptr);
    EXPECT_EQ(zXml_Child(xml, sensor, "rangey"), nullptr);
    EXPECT_LT(zXml_AddItem(xml, nullptr, "SecondRoot", nullptr), 0);
}

TEST_F(XmlTest, AnyTextIsAName) {
    const char* const names[] = {
        "Plane",    "3D check", "-1",    ".",      "a b\tc",       "<&>\"'",
        "",         "_x0041_",  "max_x", "_x_",    "Größe 5 µ",    "\xC3",
        "a\\b",     "日本",     "_",     "xml:id", "\xE2\x80\x9C", "\xF0\x9F\x98\x80",
        "a_x00DF_b"};
    for (const char* name : names) {
        zXmlItem* item = nullptr;
        ASSERT_EQ(zXml_AddItem(xml, root, name, &item), 1) << name;
        ASSERT_EQ(zXml_SetChildText(xml, item, "Name", name), 1);
    }
    saveAndLoad();
    ASSERT_EQ(zXml_ChildCount(xml, root), z64s(std::size(names)));
    zXmlItem* item = zXml_FirstChild(xml, root);
    for (const char* name : names) {
        zText64 found;
        EXPECT_EQ(zXml_ItemName(xml, item, found, sizeof found), 1);
        EXPECT_STREQ(found, name);
        EXPECT_EQ(zXml_Child(xml, root, name), item) << name;
        item = zXml_NextSibling(xml, item);
    }
    const Bytes file = readFile("test.xml");
    const std::string text(file.begin(), file.end());
    EXPECT_NE(text.find("<_x0033_D_x0020_check>"), text.npos) << text;
    EXPECT_NE(text.find("<Größe_x0020_5_x0020__x00B5_>"), text.npos) << text;
}

TEST_F(XmlTest, NumbersReadBackBitForBit) {
    constexpr z64f doubles[] = {0.1, -0.0, 1e-320, std::numeric_limits<z64f>::max(), 640, 3.141592653589793,
                                1e22};
    constexpr z32f floats[] = {0.1f, 1e-45f, std::numeric_limits<z32f>::lowest(), 16777216};
    for (const z64f value : doubles) zXml_SetChild64f(xml, root, "Double", value);
    for (const z32f value : floats) zXml_SetChild32f(xml, root, "Float", value);
    zXml_SetChild64s(xml, root, "Lowest", std::numeric_limits<z64s>::min());
    zXml_SetChild32u(xml, root, "Highest", std::numeric_limits<z32u>::max());
    saveAndLoad();

    zXmlItem* item = zXml_FirstChild(xml, root);
    for (const z64f value : doubles) {
        z64f read = 0;
        EXPECT_EQ(zXml_Item64f(xml, item, &read), 1);
        EXPECT_EQ(std::memcmp(&read, &value, sizeof value), 0) << value;
        item = zXml_NextSibling(xml, item);
    }
    for (const z32f value : floats) {
        z32f read = 0;
        EXPECT_EQ(zXml_Item32f(xml, item, &read), 1);
        EXPECT_EQ(read, value);
        item = zXml_NextSibling(xml, item);
    }
    z64s lowest = 0;
    z32u highest = 0;
    EXPECT_EQ(zXml_Child64s(xml, root, "Lowest", &lowest), 1);
    EXPECT_EQ(zXml_Child32u(xml, root, "Highest", &highest), 1);
    EXPECT_EQ(lowest, std::numeric_limits<z64s>::min());
    EXPECT_EQ(highest, std::numeric_limits<z32u>::max());
}

TEST_F(XmlTest, ReadsOnlyWholeNumbersThatFit) {
    const struct {
        const char* text;
        bool isFloat, isInteger;
    } texts[] = {{"640", true, true},   {" \r\n +5\t", true, true}, {"1.5", true, false},
                 {"1e3", true, false},  {"5 mm", false, false},     {"", false, false},
                 {" ", false, false},   {"+-5", false, false},      {"0x10", false, false},
                 {"1,5", false, false}, {"1e999", false, false},    {"3000000000", true, false},
                 {"nan", false, false}, {"-inf", false, false}};
    for (const auto& [text, isFloat, isInteger] : texts) {
        zXmlItem* item;
        zXml_AddItem(xml, root, "Values", &item);
        zXml_SetChildText(xml, item, "Value", text);
        z64f number = -7;
        z32s integer = -7;
        EXPECT_EQ(zXml_Child64f(xml, item, "Value", &number) == 1, isFloat) << text;
        EXPECT_EQ(zXml_Child32s(xml, item, "Value", &integer) == 1, isInteger) << text;
        EXPECT_EQ(number != -7, isFloat) << text;
        EXPECT_EQ(integer != -7, isInteger) << text;
    }
    z32s untouched = 9;
    EXPECT_LT(zXml_Child32s(xml, root, "Missing\\Value", &untouched), 0);
    EXPECT_LT(zXml_Child32s(xml, nullptr, "Value", &untouched), 0);
    EXPECT_LT(zXml_SetChild32s(xml, nullptr, "Value", 1), 0);
    EXPECT_EQ(untouched, 9);
}

TEST_F(XmlTest, TextsKeepEveryByte) {
    const char* const texts[] = {"", " ", " a ", "a\r\nb\n", "<b>&amp;\"]]>", "\x01", "\xFF", "Größe"};
    for (const char* text : texts) zXml_SetChildText(xml, root, "Text", text);
    saveAndLoad();
    zXmlItem* item = zXml_FirstChild(xml, root);
    for (const char* text : texts) {
        zText32 read = "old";
        EXPECT_EQ(zXml_ItemText(xml, item, read, sizeof read), 1);
        EXPECT_STREQ(read, text);
        item = zXml_NextSibling(xml, item);
    }
    zText32 untouched = "old";
    EXPECT_LT(zXml_ChildText(xml, root, "Missing", untouched, sizeof untouched), 0);
    EXPECT_STREQ(untouched, "old");
}

TEST_F(XmlTest, RewritesDocumentsOfOthersWithTheirAttributesAndOrder) {
    parse(
        "\xEF\xBB\xBF<?xml version='1.0'?><!-- c --><Job id='7'><B>1</B><!-- c -->text<A><![CDATA[<x>]]></A>"
        "<B>2</B></Job>\r\n <!-- c -->\n");
    saveAndLoad();
    zText64 text;
    zXmlItem* item = zXml_FirstChild(xml, root);
    for (const char* name : {"B", "A", "B"}) {
        EXPECT_EQ(zXml_ItemName(xml, item, text, sizeof text), 1);
        EXPECT_STREQ(text, name);
        item = zXml_NextSibling(xml, item);
    }
    EXPECT_EQ(item, nullptr);
    EXPECT_EQ(zXml_ChildText(xml, root, "A", text, sizeof text), 1);
    EXPECT_STREQ(text, "<x>");
    const Bytes file = readFile("test.xml");
    const std::string written(file.begin(), file.end());
    EXPECT_EQ(written[0], '<');
    EXPECT_NE(written.find("<Job id=\"7\">"), written.npos) << written;
    EXPECT_NE(written.find("<![CDATA[<x>]]>"), written.npos) << written;
}

TEST_F(XmlTest, RefusesWhatIsNoDocument) {
    for (const char* text : {"", "text", "<?xml version='1.0'?>", "<a><b></a></b>", "<a>", "<a/><b/>",
                             "<a b=>", "text<a/>", "<a/>text"}) {
        Owned<zString> string;
        zXml* untouched = xml;
        ASSERT_EQ(zString_Construct(string.out(), text, nullptr), 1);
        EXPECT_LT(zXml_FromString(&untouched, string, nullptr), 0) << text;
        EXPECT_EQ(untouched, xml.get()) << text;
    }
    zXml* untouched = nullptr;
    EXPECT_LT(zXml_Load(&untouched, "missing.xml", nullptr), 0);
    EXPECT_LT(zXml_Save(xml, "no such folder/test.xml"), 0);
}

}

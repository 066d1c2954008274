// Numbers, data and elements as the compile log writes them.

#include "Request/Options/RequestXml.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

TEST(DataText, Numbers) {
  const struct {
    const char *Text;
    uint32_t Result;
    std::vector<uint32_t> Words;
    bool AllowMore = false;
  } Cases[] = {
      {"1, 2,,3", 0, {1, 2, 3}},
      {"1, 2,,3", 64, {1, 2}},
      {"1, 2,,3", 0, {1, 2}, true},
      {"-1 4294967296", 0, {0xFFFFFFFF, 0}},
      {"42949672960", 64, {7}},
      {"0x0000000100000002", 0, {1, 2}},
      {"0x123456789", 64, {7}},
      {"Name:7", 0, {7}},
      {"b64#AQID", 0, {0x30201}},
      {"b64#AAAA====", 64, {7}},
      {"", 0, {7}},
      {"x", 64, {7}},
  };
  for (const auto &Case : Cases) {
    std::vector<uint32_t> Words(Case.Words.size(), 7);
    EXPECT_EQ(parseNumberList(Case.Text, Words, Case.AllowMore), Case.Result) << Case.Text;
    EXPECT_EQ(Words, Case.Words) << Case.Text;
  }
}

std::string write(const std::vector<uint32_t> &Words, size_t Size, StringRef LineBreak,
                  bool AllowBase64) {
  std::string Text;
  raw_string_ostream OS(Text);
  writeDataText({reinterpret_cast<const char *>(Words.data()), Size}, OS, ",", LineBreak,
                AllowBase64);
  return OS.str();
}

TEST(DataText, Blocks) {
  EXPECT_EQ(write({}, 0, "", true), "0");
  EXPECT_EQ(write({1, 2}, 8, "", true), "1,2,");
  EXPECT_EQ(write({0x30201}, 3, "", true), "197121,");
  EXPECT_EQ(write({100000000}, 4, "", true), "0x5f5e100,");

  // Whatever is written can be read, also when only some lines are base 64.
  for (uint32_t Number : {5u, 0xFFFFFFFEu})
    for (size_t Size : {20u, 60u, 62u, 160u, 163u})
      for (bool AllowBase64 : {false, true}) {
        std::vector<uint32_t> Words((Size + 3) / 4, Number);
        Words.back() &= Size % 4 ? (1u << 8 * (Size % 4)) - 1 : ~0u;
        std::vector<uint32_t> Read(Words.size());
        const std::string Text = write(Words, Size, "\n ", AllowBase64);
        EXPECT_EQ(parseNumberList(Text, Read), 0u) << Text;
        EXPECT_EQ(Read, Words) << Text;
      }
}

TEST(RequestXml, Elements) {
  std::string Errors;
  XmlElement Element;
  ASSERT_TRUE(findXmlElement(" <!-- <a> --> <a b=\"1\"><c/></a> d", "a", Element, Errors));
  EXPECT_EQ(Element.attributes, "b=\"1\"");
  EXPECT_EQ(Element.content, "<c/>");
  EXPECT_EQ(Element.rest, " d");
  ASSERT_TRUE(readXmlElement("<a b=\"1\"/>d", Element, Errors));
  EXPECT_EQ(Element.name, "a");
  EXPECT_EQ(Element.rest, "d");
  ASSERT_TRUE(
      readXmlElement("<a b=\"x>y\" c=\"readFile(\"d\")\" e=\"f<g>\">h</a>i", Element, Errors));
  EXPECT_EQ(getXmlAttribute(Element.attributes, "b"), "x>y");
  EXPECT_EQ(getXmlAttribute(Element.attributes, "e"), "f<g>");
  EXPECT_EQ(Element.content, "h");
  ASSERT_TRUE(readXmlElement("<a b=\"1></a>c", Element, Errors)); // a quote is missing
  EXPECT_EQ(Element.rest, "c");
  EXPECT_EQ(findXmlTagEnd("<a b=\"1>2\" <c d=\"3\">"), 7u); // an end is missing
  EXPECT_FALSE(findXmlElement("<ab/>", "a", Element, Errors));
  EXPECT_EQ(Errors, "");
  EXPECT_FALSE(readXmlElement("<a>", Element, Errors));
  EXPECT_EQ(Errors, "Bad tag 'a', couldn't find end tag: </a>\n");
  Errors.clear();
  EXPECT_EQ(skipXmlSpaceAndComments(" <!-- a", Errors), "<!-- a");
  EXPECT_EQ(Errors, "End of comment not found. ");
}

TEST(RequestXml, Attributes) {
  const StringRef Text =
      "aSpace=\"3\" Space=\"Name:010\" data=\"b64#a/b+\" big=\"0x100000000\"/x=1 "
      "path=\"/a b/y=2\" file=\"readFile(\"a/b\")\" y=3";
  EXPECT_EQ(getXmlAttribute(Text, "data"), "b64#a/b+");
  EXPECT_EQ(getXmlAttribute(Text, "x"), "1");
  EXPECT_EQ(getXmlAttribute(Text, "path"), "/a b/y=2");
  EXPECT_EQ(getXmlAttribute(Text, "file"), "readFile(\"a");
  EXPECT_EQ(getXmlAttribute(Text, "y"), "3");
  EXPECT_EQ(getXmlAttribute(Text, "dat"), "");
  uint32_t Value = 5;
  EXPECT_TRUE(getXmlAttributeUInt(Text, "Space", Value));
  EXPECT_EQ(Value, 8u);
  EXPECT_TRUE(getXmlAttributeUInt(Text, "big", Value));
  EXPECT_EQ(Value, 0u);
  EXPECT_FALSE(getXmlAttributeUInt(Text, "no", Value));

  uint64_t Wide;
  EXPECT_EQ(readXmlUInt64("0x0000000100000000", Wide), 0u);
  EXPECT_EQ(Wide, 0x100000000u);
  EXPECT_EQ(readXmlUInt64("010", Wide), 0u);
  EXPECT_EQ(Wide, 10u);
  EXPECT_EQ(readXmlUInt64("5,7", Wide), 0u);
  EXPECT_EQ(Wide, 0x700000005u);
  EXPECT_EQ(readXmlUInt64("getFileSize(\"/no/such/file\")", Wide), 0u);
  EXPECT_EQ(Wide, 0u);
}

} // namespace

//===- RequestXml.h - The log's dialect of XML ----------------------------===//
//
// The compile log writes requests in a small dialect, and a replayed request is read from it:
// elements with attributes, `/>`, nested content and comments. There are no entities, and elements
// of one name don't nest.
//
// Readers return pieces of the text that they get. What they have to say goes into Errors.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_OPTIONS_REQUESTXML_H
#define ZCC_REQUEST_OPTIONS_REQUESTXML_H

#include "Request/Options/DataText.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/Allocator.h"
#include "llvm/Support/raw_ostream.h"
#include <string>

namespace zcc {

struct XmlElement {
  llvm::StringRef name;
  llvm::StringRef attributes;
  llvm::StringRef content;
  llvm::StringRef rest; ///< the text behind the element
};

//===----------------------------------------------------------------------===//
// Reading
//===----------------------------------------------------------------------===//

/// The text from its first character that is neither blank nor in a comment.
llvm::StringRef skipXmlSpaceAndComments(llvm::StringRef Text, std::string &Errors);

/// The `>` of the start tag that begins at Start. One in the quotes of an attribute belongs to its
/// value: names of functions and files can have it.
size_t findXmlTagEnd(llvm::StringRef Text, size_t Start = 0);

/// Does Text begin with an element of this name? StartTagOnly: it ends with its start tag.
bool findXmlElement(llvm::StringRef Text, llvm::StringRef Name, XmlElement &Element,
                    std::string &Errors, bool StartTagOnly = false);
/// The same for an element of any name.
bool readXmlElement(llvm::StringRef Text, XmlElement &Element, std::string &Errors);

/// The value of an attribute without its quotes. Blanks and slashes need them.
llvm::StringRef getXmlAttribute(llvm::StringRef Attributes, llvm::StringRef Name);
/// Leaves Value alone when there is no such attribute.
void getXmlAttributeBool(llvm::StringRef Attributes, llvm::StringRef Name, bool &Value);
/// Returns false when there is no such attribute. What is no number of 32 bits is 0.
bool getXmlAttributeUInt(llvm::StringRef Attributes, llvm::StringRef Name, uint32_t &Value);

/// `Keyword("what")`. Quoted gets what stands between the quotes.
bool matchQuotedCall(llvm::StringRef Text, llvm::StringRef Keyword, llvm::StringRef &Quoted);

/// A number, or getFileSize("path"). An empty text leaves Value alone.
uint32_t readXmlNumber(llvm::StringRef Text, uint32_t &Value);
/// The same with 64 bits. Two numbers are the low and the high word.
uint32_t readXmlUInt64(llvm::StringRef Text, uint64_t &Value);

uint32_t readXmlString(llvm::StringRef Text, const char *&Value, llvm::BumpPtrAllocator &Arena);
/// A text that isn't UTF-8 gives null.
uint32_t readXmlWideString(llvm::StringRef Text, const uint32_t *&Value, uint64_t &Length,
                           llvm::BumpPtrAllocator &Arena);

/// Zeroed memory. Null for sizes that no request needs.
void *allocateForText(llvm::BumpPtrAllocator &Arena, uint64_t Size, size_t Alignment);

//===----------------------------------------------------------------------===//
// Writing
//===----------------------------------------------------------------------===//

void writeUIntAttribute(llvm::raw_ostream &OS, llvm::StringRef Name, uint32_t Value);
void writeIntAttribute(llvm::raw_ostream &OS, llvm::StringRef Name, int32_t Value);
void writeUInt64Attribute(llvm::raw_ostream &OS, llvm::StringRef Name, uint64_t Value);
/// In hexadecimal.
void writePointerAttribute(llvm::raw_ostream &OS, llvm::StringRef Name, uint64_t Value);
void writeFloatAttribute(llvm::raw_ostream &OS, llvm::StringRef Name, float Value);
void writeWordListAttribute(llvm::raw_ostream &OS, llvm::StringRef Name,
                            llvm::ArrayRef<uint32_t> Words);
void writeStringAttribute(llvm::raw_ostream &OS, llvm::StringRef Name, const char *Value);
void writeWideStringAttribute(llvm::raw_ostream &OS, llvm::StringRef Name, const uint32_t *Value,
                              uint64_t Length);
void writeDataElement(llvm::raw_ostream &OS, llvm::StringRef Name, llvm::StringRef Indentation,
                      llvm::StringRef Data);

} // namespace zcc

#endif

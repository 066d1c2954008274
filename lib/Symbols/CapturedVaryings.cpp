//===- CapturedVaryings.cpp - Outputs that transform feedback writes ------===//

#include "Symbols/CapturedVaryings.h"

using namespace llvm;

namespace zcc {

namespace {

/// The key by which a driver finds a record.
StringRef getKey(const GL_SYMBOL &Symbol, bool PlainName) {
  return !PlainName && Symbol.has(RecordFlag::IOBlock) ? Symbol.getBlockName() : Symbol.getName();
}

struct IndexedName {
  StringRef Base;
  std::optional<uint32_t> Index;
};

/// "m[5]" is m and 5. An index that isn't a number of 32 bits counts as none.
IndexedName splitIndex(StringRef Name, const char *Complaint) {
  size_t Open = Name.find('[');
  if (Open == StringRef::npos)
    return {Name, std::nullopt};
  size_t Close = Name.find(']', Open);
  if (Close == StringRef::npos)
    llvm_unreachable(Complaint);
  uint32_t Index;
  if (Name.slice(Open + 1, Close).getAsInteger(10, Index))
    return {Name.take_front(Open), std::nullopt};
  return {Name.take_front(Open), Index};
}

} // namespace

bool collectTransformFeedbackRecords(StringRef Name, MutableArrayRef<GL_SYMBOL> Symbols,
                                     SmallVectorImpl<GL_SYMBOL *> &Found, uint32_t &Element,
                                     bool PlainName) {
  std::string Wanted = Name.str();
  size_t Open = Wanted.find('[');
  if (Open != std::string::npos) {
    size_t Close = Wanted.find(']', Open);
    assert(Close != std::string::npos && "Assert Index:[27] Invalid TF name");
    // Records know nothing of the first index of blocks[1].member, nor of the last one.
    if (Close + 1 != Wanted.size()) {
      Wanted.erase(Open, Close + 1 - Open);
      Open = Wanted.rfind('[');
    }
    if (Open != std::string::npos) {
      if (StringRef(Wanted).slice(Open + 1, Wanted.size() - 1).getAsInteger(10, Element))
        Element = WholeVariable;
      Wanted.resize(Open);
    }
  }

  size_t Before = Found.size();
  for (GL_SYMBOL &Symbol : Symbols) {
    StringRef Key = getKey(Symbol, PlainName);
    // Members of a block without an instance name are called by their own.
    if (Key == Wanted || (Symbol.getName() == Wanted && !Symbol.getName().contains('.'))) {
      Found.push_back(&Symbol);
      break;
    }
    if (Symbol.has(RecordFlag::InsideStruct) && Key.contains('.') &&
        Key.rsplit('.').first == Wanted)
      Found.push_back(&Symbol);
  }
  return Found.size() != Before;
}

bool matchTransformFeedbackVarying(StringRef GlobalName, const CaptureMap &Captures) {
  IndexedName Global = splitIndex(GlobalName, "Assert Index:[48] invalid GV name");
  return any_of(Captures, [&](const CaptureMap::value_type &Capture) {
    const GL_SYMBOL &Symbol = *Capture.second.symbol;
    IndexedName Entry = splitIndex(Capture.first, "Assert Index:[49] invalid TF name");
    // A member of a block is captured under the block's name, its global has a name of its own.
    bool SameBase = Entry.Base == Global.Base ||
                    (Symbol.has(RecordFlag::IOBlock) && Entry.Base == Symbol.getBlockName() &&
                     Global.Base == Symbol.getName());
    if (!SameBase)
      return Capture.first == GlobalName;
    if (!StringRef(Capture.first).contains('['))
      return true;
    if (!Global.Index || !Entry.Index)
      return false;
    uint32_t Element = *Global.Index;
    if (uint32_t Columns = getMatrixColumnsOfTypeCode(Symbol.dataType)) {
      assert(Symbol.has(RecordFlag::Array) &&
             "Assert Index:[50] binding a mattrix column to TF is not supported");
      Element /= Columns;
    }
    return Element == *Entry.Index;
  });
}

} // namespace zcc

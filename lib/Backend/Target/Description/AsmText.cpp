#include "Backend/Target/Description/AsmText.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/MC/MCInst.h"

using namespace llvm;

namespace zgpu {

namespace {
struct TextRow {
  const char *Mnemonic, *Items;
  bool HasModifierWord;
};
} // namespace

static constexpr TextRow Texts[] = {
#include "Backend/Target/Description/ZGPUGenAsmTexts.inc"
};

static unsigned takeNumber(StringRef &Text) {
  unsigned Number = 0;
  bool Failed = Text.consumeInteger(10, Number);
  assert(!Failed && "the item lacks the number of an operand");
  return Number;
}

/// "2" or "2-5"
static void takeSpan(StringRef &Text, AsmItem &Item) {
  Item.First = Item.Last = takeNumber(Text);
  if (Text.consume_front("-"))
    Item.Last = takeNumber(Text);
}

static AsmItem readItem(StringRef Text) {
  AsmItem Item;
  for (auto [Prefix, Kind] : {std::pair{".cond", AsmItem::Condition},
                              {".types", AsmItem::Types},
                              {".dim", AsmItem::Dimension},
                              {"*", AsmItem::Rest}})
    if (Text.consume_front(Prefix)) {
      Item.Kind = Kind;
      takeSpan(Text, Item);
      return Item;
    }

  if (size_t Equals = Text.find('='); Equals != StringRef::npos) {
    Item.Kind = AsmItem::Labelled;
    Item.Label = Text.take_front(Equals);
    Text = Text.drop_front(Equals + 1);
    takeSpan(Text, Item);
    return Item;
  }

  if (isDigit(Text.front())) {
    takeSpan(Text, Item);
    if (!Text.consume_front("["))
      return Item;
    Item.Kind = AsmItem::Relative;
    Item.Base = takeNumber(Text);
    Text.consume_front("+");
    Item.Offset = takeNumber(Text);
    return Item;
  }

  // A letter for the address space, then "[base+offset]" or "[offset]".
  Item.Space = Text.front();
  Text = Text.drop_front(2);
  takeSpan(Text, Item);
  Item.Base = Item.First;
  Item.Offset = Text.consume_front("+") ? takeNumber(Text) : Item.First;
  return Item;
}

AsmText getAsmText(unsigned Opcode) {
  assert(!ZGPU::isGenericOpcode(Opcode) && "a generic opcode has no text");
  const TextRow &Row = Texts[Opcode - ZGPU::AADDBAs32Mi];
  AsmText Text{Row.Mnemonic, {}, Row.HasModifierWord};
  for (StringRef Rest = Row.Items; !Rest.empty();) {
    auto [First, Next] = Rest.split(' ');
    AsmItem Item = readItem(First);
    // Sources of arithmetic in local memory look like addresses, but have no base registers.
    if (Item.Space) {
      const bool IsLoadStore = ZGPUInstrInfo::getInstrClass(Opcode) == ZGPU::ZIC_LDST;
      Item.Kind = IsLoadStore ? AsmItem::Memory : AsmItem::Local;
    }
    Text.Items.push_back(Item);
    Rest = Next;
  }
  return Text;
}

unsigned getImmediateType(const MCInst &MI) {
  if (MI.getOpcode() == ZGPU::BARYi) // interpolates floats; the immediate is the slot they are in
    return ZGPU::NoDataType;
  switch (ZGPUInstrInfo::getInstrClass(MI.getOpcode())) {
  case ZGPU::ZIC_MOV:
    return ZGPUInstrInfo::getMovSrcTypeMC(MI);
  case ZGPU::ZIC_ALU2:
  case ZGPU::ZIC_ALU3:
    return ZGPU::getFlagsField(getTSFlags(MI.getOpcode()), 14, 3);
  default:
    return ZGPU::NoDataType;
  }
}

unsigned getModifierRole(unsigned Opcode, unsigned OpNum, bool &IsFirst) {
  using namespace ZGPU::Family;
  // Branches have no result; their conditions are sources all the same.
  return ZGPUInstrInfo::getTDOprndIndexOfOperand(Opcode, OpNum, &IsFirst) +
         isFamily(Opcode, BALL, BANY, BRAA, BRAC, BRANCH, BRAO);
}

} // namespace zgpu

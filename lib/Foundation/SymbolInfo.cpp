/*
 * Turns symbol records into metadata nodes and back. Writer and reader share one numbering of the
 * fields, so the order of a node's operands is its format: a new field belongs at the end, where
 * nodes without it still read as 0. The vector of ids is read through getConstantElement, which
 * copes with the different forms in which LLVM keeps constant vectors. A changed record becomes
 * another node, which replaceInNamedLists then puts in the old one's place.
 */
#include "Foundation/SymbolInfo.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Where the fields stand in a node. Old nodes end before the last four.
enum Operand : unsigned {
  VarOperand,
  CategoryOperand,
  ElementCountOperand,
  LocationOperand,
  IdOperand,
  Word5Operand,
  ElementsOperand,
  FirstComponentOperand,
  PrecisionOperand,
  DescriptorSetOperand,
  BindingOperand,
  UsedComponentsOperand
};

MDNode *ZGPUSymbolInfo::writeToMDNode(LLVMContext &Context, const ZGPUSymbolInfo &Info) {
  Type *Int32 = Type::getInt32Ty(Context);
  auto Word = [&](uint32_t Value) {
    return ConstantAsMetadata::get(ConstantInt::get(Int32, Value));
  };
  Constant *Location = ConstantInt::get(Type::getInt64Ty(Context), Info.LocationWord);
  // LLVM has no fixed vector of length zero, so an empty list is written as a scalar undef. The
  // reader finds no vector there and gets an empty list back.
  Constant *Elements = Info.Elements.empty() ? cast<Constant>(UndefValue::get(Int32))
                                             : ConstantDataVector::get(Context, Info.Elements);
  return MDNode::get(Context,
                     {Info.Var ? ConstantAsMetadata::get(Info.Var) : nullptr, Word(Info.Category),
                      Word(Info.ElementCount), ConstantAsMetadata::get(Location), Word(Info.IdWord),
                      Word(Info.Word5), ConstantAsMetadata::get(Elements),
                      Word(Info.FirstComponent), Word(Info.Precision), Word(Info.DescriptorSet),
                      Word(Info.Binding), Word(Info.UsedComponents)});
}

void ZGPUSymbolInfo::readFromMDNode(const MDNode *md, ZGPUSymbolInfo &Info) {
  assert(md && "MDNode md is Null");
  auto Operand = [&](unsigned I) -> const Metadata * {
    return I < md->getNumOperands() ? md->getOperand(I).get() : nullptr;
  };
  // Gives 0 for an operand that is absent, null or no integer constant. The result has 64 bits for
  // the sake of the location, which is an i64; the i32 words fit into their narrower fields.
  auto Integer = [&](unsigned I) -> uint64_t {
    auto *Value = mdconst::dyn_extract_or_null<ConstantInt>(Operand(I));
    return Value ? Value->getZExtValue() : 0;
  };

  Info.Var = mdconst::dyn_extract_or_null<GlobalVariable>(Operand(VarOperand));
  Info.Category = Integer(CategoryOperand);
  Info.ElementCount = Integer(ElementCountOperand);
  Info.LocationWord = Integer(LocationOperand);
  Info.IdWord = Integer(IdOperand);
  Info.Word5 = Integer(Word5Operand);
  Info.FirstComponent = Integer(FirstComponentOperand);
  Info.Precision = Integer(PrecisionOperand);
  Info.DescriptorSet = Integer(DescriptorSetOperand);
  Info.Binding = Integer(BindingOperand);
  Info.UsedComponents = Integer(UsedComponentsOperand);

  // Info may have been filled before; without this the old ids would stay in front of the new
  // ones.
  Info.Elements.clear();
  auto *Elements = mdconst::dyn_extract_or_null<Constant>(Operand(ElementsOperand));
  constexpr unsigned MostElements = 1 << 20; // a damaged record can have any number of zeros
  for (unsigned I = 0; auto Element = getConstantElement(Elements, I); ++I) {
    assert(I != MostElements && "a variable's record lists more elements than any has");
    Info.Elements.push_back(*Element);
  }
}

StringRef ZGPUSymbolInfo::getListName(uint32_t Category) {
  constexpr StringRef None = "";
  using namespace ModuleName;
  static constexpr struct {
    uint32_t Category;
    StringRef List;
  } Lists[] = {
#define SYMBOL_CATEGORY(Name, Number, List) {Number, List},
#include "Foundation/SymbolCategories.def"
  };
  // A row without a list name is passed over, so its category ends at the assertion just as an
  // unknown one does.
  for (const auto &Row : Lists)
    if (Row.Category == Category && !Row.List.empty())
      return Row.List;
  assert(false && "Unknown category type for global variable");
  return "";
}

// Nodes are compared by address, which is enough for equal records because LLVM shares one uniqued
// node among them. Slots are overwritten in place, so a list keeps its order and length, and a
// node that stands in it twice is replaced twice.
void replaceInNamedLists(Module &M, const MDNode *Old, MDNode *New) {
  for (NamedMDNode &List : M.named_metadata())
    for (unsigned I = 0; I != List.getNumOperands(); ++I)
      if (List.getOperand(I) == Old)
        List.setOperand(I, New);
}

std::optional<uint64_t> getConstantElement(const Constant *C, unsigned I) {
  auto *Type = C ? dyn_cast<FixedVectorType>(C->getType()) : nullptr;
  if (!Type || I >= Type->getNumElements())
    return std::nullopt;
  // Read in place where that is possible: LLVM would look up a constant.
  if (auto *Data = dyn_cast<ConstantDataVector>(C); Data && Type->getElementType()->isIntegerTy())
    return Data->getElementAsInteger(I);
  // Vectors of zeros and those with undefined elements come here. An undef is no ConstantInt and
  // gives nothing, so for a vector of 5, undef, 7 the loop in readFromMDNode stops after the 5.
  auto *Element = dyn_cast_or_null<ConstantInt>(C->getAggregateElement(I));
  return Element ? std::optional(Element->getZExtValue()) : std::nullopt;
}

} // namespace zgpu

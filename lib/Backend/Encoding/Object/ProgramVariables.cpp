//===- ProgramVariables.cpp - A kernel module's variables in memory -------===//
//
// The driver allocates them, writes their first values and the addresses among
// these, and puts each variable's own address into a constant register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/Object/ConstantLayout.h"
#include "Backend/Encoding/Object/ObjectWriter.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Memory layout
//===----------------------------------------------------------------------===//

namespace {

/// Lists often end with such a pointer: `inttoptr (i32 -1)`.
const Constant *getPointersNumber(const Constant &C) {
  auto *Cast = dyn_cast<ConstantExpr>(&C);
  const bool IsNumber = Cast && Cast->getOpcode() == Instruction::IntToPtr;
  return IsNumber ? dyn_cast<ConstantInt>(Cast->getOperand(0)) : nullptr;
}

struct Serializer {
  const DataLayout &Layout;
  std::vector<uint8_t> &Bytes;
  std::vector<AddressInData> *Addresses;

  void store(uint64_t Value, uint64_t Offset, uint64_t Size) {
    for (uint64_t I = 0; I < Size && Offset + I < Bytes.size(); ++I)
      Bytes[Offset + I] = I < 8 ? Value >> 8 * I : 0;
  }

  void write(const Constant &C, uint64_t Offset) {
    Type *T = C.getType();
    if (C.isNullValue() || isa<UndefValue>(C))
      return;
    const uint64_t Size = Layout.getTypeStoreSize(T);
    if (auto *Int = dyn_cast<ConstantInt>(&C)) {
      for (unsigned I = 0; I < Size; I += 8)
        store(Int->getValue().lshr(8 * I).zextOrTrunc(64).getZExtValue(), Offset + I,
              std::min<uint64_t>(Size - I, 8));
    } else if (auto *Float = dyn_cast<ConstantFP>(&C)) {
      store(Float->getValueAPF().bitcastToAPInt().getLimitedValue(), Offset, Size);
    } else if (auto *Struct = dyn_cast<StructType>(T)) {
      for (unsigned I = 0; I < Struct->getNumElements(); ++I)
        write(*C.getAggregateElement(I),
              Offset + Layout.getStructLayout(Struct)->getElementOffset(I));
    } else if (T->isArrayTy() || T->isVectorTy()) {
      const unsigned Count =
          T->isArrayTy() ? T->getArrayNumElements() : cast<FixedVectorType>(T)->getNumElements();
      const uint64_t Distance = Layout.getTypeAllocSize(T->getContainedType(0));
      for (unsigned I = 0; I < Count; ++I)
        write(*C.getAggregateElement(I), Offset + I * Distance);
    } else if (const Constant *Number = getPointersNumber(C)) {
      write(*Number, Offset);
    } else {
      APInt Inner(
          Layout.getIndexTypeSizeInBits(T->isPointerTy() ? T : Type::getInt8PtrTy(T->getContext())),
          0);
      auto *Target = T->isPointerTy()
                         ? dyn_cast<GlobalVariable>(C.stripAndAccumulateConstantOffsets(
                               Layout, Inner, /*AllowNonInbounds=*/true))
                         : nullptr;
      assert(Target && Addresses && "Unsupported Constant found");
      assert(Offset <= UINT32_MAX && "Program scope pointer offset exceeds max supported");
      store(Inner.getLimitedValue(), Offset, sizeof(uint32_t));
      Addresses->push_back({Target, uint32_t(Offset)});
    }
  }
};

} // namespace

std::vector<uint8_t> serializeConstant(const Constant &C, const DataLayout &Layout,
                                       std::vector<AddressInData> *Addresses) {
  std::vector<uint8_t> Bytes(alignTo(Layout.getTypeAllocSize(C.getType()), 4));
  Serializer{Layout, Bytes, Addresses}.write(C, 0);
  return Bytes;
}

//===----------------------------------------------------------------------===//
// Records
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::addProgramVariable(const GlobalVariable &G, uint32_t Component) {
  ProgramVariables.insert({&G, Component});
}

void ZGPUMachineObjWriter::writeProgramVariables() {
  constexpr uint32_t HeaderSize = 100; // the record and four bytes of the name
  const DataLayout &Layout = M.getDataLayout();
  std::vector<uint8_t> Section;
  for (auto [Variable, Component] : ProgramVariables) {
    std::vector<AddressInData> Addresses;
    std::vector<uint8_t> Data;
    if (Variable->hasInitializer())
      Data = serializeConstant(*Variable->getInitializer(), Layout, &Addresses);
    const StringRef Name = Variable->getName();

    ProgramVariableRecord Record = {};
    Record.addressRegister = Component;
    Record.sizeInWords = divideCeil(Layout.getTypeAllocSize(Variable->getValueType()), 4);
    Record.nameLength = Name.size();
    Record.numDataWords = Data.size() / 4;
    Record.dataOffset = HeaderSize + alignTo(Name.size(), 4);
    Record.numFixups = Addresses.size();
    Record.fixupOffset = Record.dataOffset + Data.size();
    Record.length = Record.fixupOffset + Addresses.size() * sizeof(ProgramVariableFixup);

    const size_t Start = Section.size();
    Section.resize(Start + Record.length);
    uint8_t *Place = &Section[Start];
    std::memcpy(Place, &Record, sizeof(Record));
    copy(Name, Place + sizeof(Record));
    copy(Data, Place + Record.dataOffset);
    for (size_t I = 0; I < Addresses.size(); ++I) {
      auto Target = find_if(ProgramVariables,
                            [&](const auto &Entry) { return Entry.first == Addresses[I].Target; });
      assert(Target != ProgramVariables.end() && "GlobalVariable not found");
      uint32_t Inner;
      std::memcpy(&Inner, &Data[Addresses[I].Position], sizeof(Inner));
      const ProgramVariableFixup Fixup = {
          uint32_t(Target - ProgramVariables.begin()), Inner, Addresses[I].Position, {}};
      std::memcpy(Place + Record.fixupOffset + I * sizeof(Fixup), &Fixup, sizeof(Fixup));
    }
  }
  if (!Section.empty())
    setRaw(SECT_PROGRAM_VARIABLES, ProgramVariables.size(), HeaderSize, std::move(Section));
}

} // namespace zgpu

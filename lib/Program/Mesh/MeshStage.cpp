//===- MeshStage.cpp - Buffers and numbers of task and mesh shaders -------===//

#include "Program/Mesh/MeshStage.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Sizes of the outputs
//===----------------------------------------------------------------------===//

MeshStageRecord readMeshRecord(const Module &M) {
  // A mesh shader must have its record by now, so a missing list is an error here, while
  // readTaskRecord accepts one.
  const NamedMDNode *MSMetadataNMD = M.getNamedMetadata(ModuleName::MsMetadata);
  assert(MSMetadataNMD && "MS metadata NMD not created!");
  assert(MSMetadataNMD->getNumOperands() && "MS metadata MD not created!");
  MeshStageRecord Sizes = {};
  readMetaRecord(getConstantOperand(MSMetadataNMD->getOperand(0), 0), Sizes);
  return Sizes;
}

// Without the list, or with an empty one, the record keeps its initial values, so a module that
// has no payload record can be asked too.
zgpu::TaskStageRecord readTaskRecord(const Module &M) {
  TaskStageRecord Record = {};
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::AsMetadata);
      List && List->getNumOperands())
    readMetaRecord(getConstantOperand(List->getOperand(0), 0), Record);
  return Record;
}

void writeMeshRecord(Module &M, const MeshStageRecord &Sizes) {
  NamedMDNode *List = M.getOrInsertNamedMetadata(ModuleName::MsMetadata);
  // Readers look at operand 0 only. An entry added behind an old one would never be read, so the
  // old one goes first.
  List->clearOperands();
  List->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(ConstantDataVector::get(
                                                   M.getContext(), getMetaWords(Sizes)))));
}

//===----------------------------------------------------------------------===//
// Constants of the driver
//===----------------------------------------------------------------------===//

namespace {
struct ConstantRow {
  const char *Name;
  uint32_t Id, Stage, Register;
  bool IsAddress;
};
} // namespace

// The same list makes the enumerators of MeshConstant, so a row's Id and its enumerator agree.
// Rows of all stages stand here, and the constructor picks its own.
static const ConstantRow ConstantRows[] = {
#define MESH_CONSTANT(Name, Id, Kind, Register, IsAddress)                                         \
  {#Name, Id, Stage::Kind, Register, IsAddress},
#include "Foundation/MeshConstants.def"
};

// Only declares variables and reserves registers. Instructions that read them come later, when
// getConstant is first asked for each.
MeshStage::MeshStage(ModuleUpdaterHelper &Updater)
    : stage(Updater.getStage()), M(*Updater.getModule()), Updater(Updater) {
  // A fragment shader only reads what belongs to the primitive, from the first register on.
  constexpr uint32_t PrimitiveBase = uint32_t(MeshConstant::MSPrimitiveAttrBufBase);
  Type *Int32 = Type::getInt32Ty(M.getContext());
  bool Is64Bit = Updater.getTargetData().getPointerSizeInBits(AddressSpace::Global) == 64;
  uint32_t NumRegisters = 0;
  for (const ConstantRow &Row : ConstantRows) {
    // The row belongs to another stage, so without this exception the fragment shader would have
    // no variable for the buffer.
    bool IsFragment = stage == Stage::Fragment && Row.Id == PrimitiveBase;
    if (Row.Stage != stage && !IsFragment)
      continue;
    // An address of 64 bits is declared as two 32-bit words, which getConstant joins again.
    unsigned Count = Row.IsAddress && Is64Bit ? 2 : 1;
    Type *T = Count == 2 ? FixedVectorType::get(Int32, 2) : Int32;
    auto *Global =
        new GlobalVariable(M, T, false, GlobalValue::ExternalLinkage, UndefValue::get(T), Row.Name);
    Global->setAlignment(Align(4 * Count));
    uint32_t Register = IsFragment ? 0 : Row.Register;
    Updater.addSymbolRecord(Global, LGT_UNIFORM, Count, Register | LocationField::IsPlaced,
                            Row.Id << 8 | 4);
    Globals[Row.Id] = Global;
    // An address counts as two registers even where pointers have 32 bits and one word is
    // declared: at register 6 it raises the number to 8.
    NumRegisters = std::max(NumRegisters, Register + (Row.IsAddress ? 2 : 1));
  }
  // Reserved in whole groups of four: 9 registers become 12.
  setNamedInt(M, ModuleName::ConstantStoreReserved, alignTo(NumRegisters, 4));
}

// Looked up anew each time. What one caller inserts here becomes the next caller's insert point,
// so later values stand in front of earlier ones.
Instruction *MeshStage::getEntryInsertPoint() const {
  return &*getMainEntryBlock(M)->getFirstInsertionPt();
}

Value *MeshStage::getConstant(MeshConstant Constant) {
  // Known refers into the map, so nothing may add to Constants before it is set: a DenseMap moves
  // its entries when it grows.
  Value *&Known = Constants[uint32_t(Constant)];
  if (Known)
    return Known;
  GlobalVariable *Global = Globals.lookup(uint32_t(Constant));
  assert(Global && "another stage has this constant");
  Instruction *Start = getEntryInsertPoint();
  unsigned Count = getVectorLength(Global->getValueType());
  LLVMOperand Registers = Updater.createAddressOperand(Global, Count, Start);
  if (Count == 1)
    return Known = Registers.mValues[0];
  IRBuilder<> Builder = Updater.getBuilder(Start);
  Value *Pair = UndefValue::get(Global->getValueType());
  for (unsigned I = 0; I != Count; ++I)
    Pair = Builder.CreateInsertElement(Pair, Registers.mValues[I], I);
  // Element 0 is the low half on a little-endian target: the words 0x10 and 0x2 give 0x200000010.
  return Known = Builder.CreateBitCast(Pair, Builder.getInt64Ty(), Global->getName());
}

//===----------------------------------------------------------------------===//
// Work groups
//===----------------------------------------------------------------------===//

Value *MeshStage::getGroupCount(unsigned Dimension) {
  // Relies on the ids for X, Y and Z following one another in the list of constants.
  MeshConstant First =
      stage == Stage::Task ? MeshConstant::ASThreadGroupCountX : MeshConstant::MSThreadGroupCountX;
  return getConstant(MeshConstant(uint32_t(First) + Dimension));
}

Value *MeshStage::getChunkLinearWorkgroupId() {
  if (!ChunkGroup)
    ChunkGroup = Updater.emitIntrinsicCall(Intrinsic::opencl_get_group_id, {},
                                           ConstantInt::get(Type::getInt32Ty(M.getContext()), 0),
                                           "meshChunkLinearWGId", getEntryInsertPoint());
  return ChunkGroup;
}

uint32_t MeshStage::getWorkgroupSize(unsigned Dimension) const {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::WorkgroupNumThreads);
  return List && List->getNumOperands() ? getIntOperand(List->getOperand(0), Dimension).value_or(0)
                                        : 0;
}

uint32_t MeshStage::getWorkgroupSize() const {
  // A dimension that the module doesn't give counts as 0 and makes the whole product 0, which
  // getLocalLinearId asserts against.
  return getWorkgroupSize(0) * getWorkgroupSize(1) * getWorkgroupSize(2);
}

// X runs fastest. In a group of 4 x 1 x 3, the invocation (3, 0, 2) gets 3 + 2 * 4 = 11.
Value *MeshStage::getLocalLinearId() {
  if (LocalId)
    return LocalId;
  assert(getWorkgroupSize() && "Unable to find local group dimensions");
  Instruction *Start = getEntryInsertPoint();
  IRBuilder<> Builder = Updater.getBuilder(Start);
  LocalId = Builder.getInt32(0);
  uint32_t Stride = 1;
  for (unsigned D = 0; D != 3; ++D) {
    // In a dimension of size 1 the id can only be 0, so it isn't read. A group of a single
    // invocation keeps the constant 0.
    if (getWorkgroupSize(D) != 1) {
      Value *Id = Updater.emitIntrinsicCall(Intrinsic::opencl_get_local_id, {}, Builder.getInt32(D),
                                            "", Start);
      Value *Part = Stride == 1 ? Id : Builder.CreateMul(Id, Builder.getInt32(Stride));
      LocalId = isa<Constant>(LocalId) ? Part : Builder.CreateAdd(LocalId, Part);
    }
    Stride *= getWorkgroupSize(D);
  }
  return LocalId;
}

Value *MeshStage::getGlobalGroupId(unsigned Dimension) {
  // All three are computed together, so the first one tells whether they exist.
  if (!GroupIds[0]) {
    bool IsTask = stage == Stage::Task;
    Value *ChunkSize = getConstant(IsTask ? MeshConstant::ASChunkSize : MeshConstant::MSChunkSize);
    Value *Chunk = getConstant(IsTask ? MeshConstant::ASChunkID : MeshConstant::MSChunkID);
    Value *InChunk = getChunkLinearWorkgroupId(), *X = getGroupCount(0), *Y = getGroupCount(1);
    // Behind all that was read for it: each read stands before the older ones.
    Instruction *Behind = getEntryInsertPoint();
    // Some of these may have been read long before and stand further down the entry block. The
    // sums must follow all five, or they would use values not yet defined. An instruction doesn't
    // come before itself, so Behind also moves on when it is one of the reads.
    for (Value *Read : {ChunkSize, Chunk, InChunk, X, Y})
      if (auto *I = cast<Instruction>(Read); !I->comesBefore(Behind))
        Behind = I->getNextNode();
    IRBuilder<> Builder = Updater.getBuilder(Behind);
    // With chunks of 64, place 5 in chunk 2 is group 133 of the dispatch. For X = 10 and Y = 4,
    // Row is 13, and the ids are 3, 1 and 3: 3 + 10 * (1 + 4 * 3) = 133.
    Value *Linear = Builder.CreateAdd(Builder.CreateMul(ChunkSize, Chunk), InChunk);
    Value *Row = Builder.CreateUDiv(Linear, X);
    GroupIds[0] = Builder.CreateSub(Linear, Builder.CreateMul(Row, X));
    GroupIds[2] = Builder.CreateUDiv(Row, Y);
    GroupIds[1] = Builder.CreateSub(Row, Builder.CreateMul(GroupIds[2], Y));
  }
  return GroupIds[Dimension];
}

Value *MeshStage::getPointer(IRBuilder<> &Builder, MeshConstant Buffer, Value *Offset,
                             Type *Pointee) {
  // The base is read at the start of the shader, so it is defined wherever Builder stands. Offset
  // is extended without a sign and can't reach in front of the buffer.
  Value *Base = getConstant(Buffer);
  Value *Address = Builder.CreateAdd(Base, Builder.CreateZExt(Offset, Base->getType()));
  return Builder.CreateIntToPtr(Address, Pointee->getPointerTo(AddressSpace::Global));
}

} // namespace zcc

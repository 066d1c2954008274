/*
 * Keeps the tables that lead from the ids of a SPIR-V module to types, values, symbols,
 * decorations and constants, and gives the instruction handlers their access to them.
 * preScanModule has to come first, since the execution model that it finds decides how decorations
 * and precision are read. A handler then takes type and result id with readResultHeader, fetches
 * its operands with getIdOperand and ends with setValue, which compares the result with the noted
 * type. Failure travels upwards as false, usually after a message to the InfoSink.
 */
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Frontend/Builder/Slots.h"
#include "Frontend/Builder/VertexEmission.h"
#include "Request/CompileData.h"
#include "Request/InfoSink.h"
#include "llvm/ADT/Twine.h"

using namespace llvm;

namespace zcc {

// The helper gets plain pointers to two members of this object, so it mustn't use them after the
// object is gone, and the object has to stay where it is. Without specializations the map stays
// empty.
SPVCodegen::SPVCodegen(InfoSink &infoLog, CodeGenHelper &helper,
                       const SpecializationMap *specializations,
                       ArrayRef<InputAttachment> inputAttachments)
    : mInfoSink(infoLog), mCGHelper(helper), mInputAttachmentFormats(inputAttachments),
      mTypeManager(&helper.getContext()) {
  if (specializations)
    mSpecConstantMap = *specializations;
  helper.mSymbolManager = &mSymbolManager;
  helper.mTypeManager = &mTypeManager;
  helper.mBuiltinDeclMode = true;
}

SPVCodegen::~SPVCodegen() = default;

//===----------------------------------------------------------------------===//
// Messages and lines
//===----------------------------------------------------------------------===//

bool SPVCodegen::reportMessage(const char *text, uint32_t severity) {
  // Returns true, unlike the two reports below: a message alone doesn't stop the translation.
  mInfoSink.message(severity, text);
  return true;
}

// Always false, so that a caller can report and fail in one return statement.
bool SPVCodegen::reportError(const Twine &text) {
  mInfoSink.message(InfoSink::InternalError, text.str().c_str());
  return false;
}

// For what a valid module may ask but this compiler or the stage doesn't allow. The flag it sets
// keeps reportUnsupportedInstruction from adding a vaguer message to this one.
bool SPVCodegen::reportLimit(const Twine &text) {
  mInfoSink.message(InfoSink::Error, text.str().c_str());
  mLimitReported = true;
  return false;
}

bool SPVCodegen::reportUnsupportedInstruction(uint32_t opcode) {
  if (mLimitReported) // it has said what of the instruction is the matter
    return false;
  return reportLimit("Instruction " + Twine(getOpcodeName(opcode)) + " not supported\n");
}

/// Lines come from the module's OpLine instructions when it has any, else from the decoder.
void SPVCodegen::pushLineInfo(uint32_t line, bool fromOpLine) {
  if (fromOpLine != mScan.mUseOpLineInfo)
    return;
  if (fromOpLine) {
    // A new OpLine replaces the one before without an OpNoLine between them, so the old line is
    // popped first. At the first OpLine mLinePushed is false and nothing is popped.
    popLineInfo(true);
    mLinePushed = true;
  }
  mCGHelper.pushDebugLineInfo(line);
}

void SPVCodegen::popLineInfo(bool fromOpLine) {
  // An OpNoLine may come when no line is set; popping then would take an entry that belongs to
  // somebody else.
  if (fromOpLine != mScan.mUseOpLineInfo || (fromOpLine && !mLinePushed))
    return;
  mLinePushed = false;
  mCGHelper.popDebugLineInfo();
}

//===----------------------------------------------------------------------===//
// Before anything is built
//===----------------------------------------------------------------------===//

void SPVCodegen::preScanModule(SPVModuleLayout &layout) {
  // Fills layout as well, so what is read from layout.reach below is valid only after this call.
  mScan.run(*this, mCGHelper.getShaderType(), layout);
  mExecutionModel = layout.reach.getExecutionModel();
  mIsWholeModule = layout.reach.isWholeModule();
  mStopSpecArray = mScan.stopSpecArray;
  mStopSubpassLoad = mScan.stopSubpassLoad;
  mCGHelper.mBoundedEmit |= mScan.writesMemoryInGeometry;
}

// Without an entry point this fails silently. Recursion fails with a message, as SPIR-V forbids it
// in shaders.
bool SPVCodegen::selectReachableFunctions(BitVector &functions) {
  if (mEntryPointId == NoId)
    return false;
  return mScan.markCallees(mEntryPointId, functions) ||
         reportError("Invalid SPIR-V module: a function calls itself");
}

// Moves the counters as if the variable had been declared, so that later ones keep their numbers:
// with the next texture slot at 3, passing over two textures makes it 5. A block takes one number,
// whatever slots.count says.
void SPVCodegen::passOver(SPVSlots slots) {
  switch (slots.kind) {
  case SPVSlots::None:
    return;
  case SPVSlots::Texture:
    mSymbolManager.mNextTextureSlot += slots.count;
    return;
  case SPVSlots::SeparateTexture:
    mSymbolManager.mNextSampler += slots.count;
    return;
  case SPVSlots::StorageBlock:
    ++mSymbolManager.mStorageBlockCount;
    return;
  case SPVSlots::UniformBlock:
    takeBlockNumber(mCGHelper, /*IsReserved=*/false, /*IsArray=*/false);
    return;
  }
}

//===----------------------------------------------------------------------===//
// Ids
//===----------------------------------------------------------------------===//

void SPVCodegen::noteType(uint32_t id, uint32_t typeId) {
  // insert leaves an existing entry alone, so Known is the older type. Noting an id again with the
  // same type is allowed.
  const uint32_t Known = mResultTypeIds.insert({id, typeId}).first->second;
  assert(Known == typeId && "an id is defined twice");
}

// Shortens the caller's operands: from {5, 9, 12, 13} it reads type 5 and result 9 and leaves {12,
// 13}. Decorations must have been read by now, because the flags depend on them.
SPVResult SPVCodegen::readResultHeader(SPVWords &operands) {
  SPVResult R;
  R.typeId = operands[0];
  R.id = operands[1];
  operands = operands.drop_front(2);
  assert(R.id != 0 && R.id < mIdBound && "the id of a result is out of bounds");
  R.type = &getType(R.typeId);
  R.flags = getResultFlags(R.typeId, R.id);
  noteType(R.id, R.typeId);
  return R;
}

bool SPVCodegen::isRelaxedPrecision(uint32_t id) const {
  return mRelaxedPrecision ||
         (honoursRelaxedPrecision(mExecutionModel) && isDecorated(id, DecoRelaxedPrecision));
}

// Relaxed precision turns 32 bits into 16, but leaves 8-bit and 64-bit types alone. An
// acceleration structure is exempt since an address can't lose bits.
uint32_t SPVCodegen::getResultFlags(uint32_t typeId, uint32_t id) const {
  uint32_t Flags = 0;
  mTypeManager.getTypeFlags(typeId, Flags);
  Flags &= ~TypeFlag::Numeric;
  const bool IsScene = getType(typeId).kind == SPVTypeKind::AccelerationStructure; // an address
  if (isRelaxedPrecision(id) && !IsScene && !(Flags & (TypeFlag::Bits8 | TypeFlag::Bits64)))
    Flags |= TypeFlag::Bits16;
  return Flags;
}

// Null for an id without decorations; unlike GetRecord in visitAnnotation, looking doesn't create
// a record.
const DecorationInfo *SPVCodegen::findDecoration(uint32_t id) const {
  auto Found = mDecorations.find(id);
  return Found == mDecorations.end() ? nullptr : Found->second.get();
}

bool SPVCodegen::isDecorated(uint32_t id, uint32_t flags) const {
  const DecorationInfo *Decoration = findDecoration(id);
  return Decoration && Decoration->has(flags);
}

const SPVTypeRecord &SPVCodegen::getType(uint32_t typeId) const {
  const SPVTypeRecord *Record = mTypeManager.getTypeRecord(typeId);
  assert(Record && "an id that must be a type isn't one");
  return *Record;
}

// Works for ids that noteType has seen. A value that a phi names ahead of its definition has no
// entry yet.
uint32_t SPVCodegen::getTypeIdOf(uint32_t id) const {
  auto Found = mResultTypeIds.find(id);
  assert(Found != mResultTypeIds.end() && "an operand isn't defined before it is used");
  return Found->second;
}

const SPVTypeRecord &SPVCodegen::getTypeOf(uint32_t id) const { return getType(getTypeIdOf(id)); }

uint32_t SPVCodegen::getPointeeId(uint32_t pointerTypeId) const {
  const SPVTypeRecord &Pointer = getType(pointerTypeId);
  assert((Pointer.kind == SPVTypeKind::Pointer || Pointer.kind == SPVTypeKind::PhysicalPointer) &&
         "a pointer is expected");
  return Pointer.data2;
}

// Asking counts as a use when the id is a variable with a symbol, so this isn't a harmless test
// for existence. Symbols win over values, and an id in neither table gives null.
Operand *SPVCodegen::findIdOperand(uint32_t id) {
  auto Variable = mSymbols.find(id);
  if (Variable != mSymbols.end()) {
    markUsed(Variable->second);
    noteQualifier(Variable->second);
    return Variable->second->operand;
  }
  return mValues.lookup(id);
}

/// Ids of a function that has ended stay known, but its values can't be used any more.
static bool isOfFunction(const Operand &O, const Function *Current) {
  // The address decides if there is one, else the first component stands for all. Constants and
  // globals belong to no function and pass.
  const Value *V = O.getAddress();
  if (const LLVMOperand *Values = O.getLLVMOperand(); !V && Values && Values->mSize > 0)
    V = Values->mValues[0];
  // An instruction that isn't in a block yet has no function to compare, so it passes.
  if (const auto *I = dyn_cast_or_null<Instruction>(V))
    return !I->getParent() || I->getFunction() == Current;
  const auto *A = dyn_cast_or_null<Argument>(V);
  return !A || A->getParent() == Current;
}

Operand *SPVCodegen::getIdOperand(uint32_t id) {
  Operand *operand = findIdOperand(id);
  assert(operand && "an operand has no value");
  assert(isOfFunction(*operand, mCGHelper.mCurrentFunction) &&
         "an operand belongs to another function");
  return operand;
}

// Everything up to the assignment compares the operand with the type noted for the id. Operands
// with an address are left out, since they describe memory and not a value.
bool SPVCodegen::setValue(uint32_t id, Operand *O) {
  assert(O && "the instruction has no result");
  // The builder follows the operands. A result type that says something else would show later.
  auto TypeId = mResultTypeIds.find(id);
  if (TypeId != mResultTypeIds.end() && !O->getAddress()) {
    const SPVTypeRecord &Type = getType(TypeId->second);
    // Relies on the order of SPVTypeKind, where the kinds from Bool to Matrix are those made of
    // scalars. A vector of three needs 3 * 1 values, a matrix of four columns with three rows 3 *
    // 4.
    if (Type.kind >= SPVTypeKind::Bool && Type.kind <= SPVTypeKind::Matrix) {
      const auto [Rows, Columns] = getShape(TypeId->second);
      assert(uint32_t(O->getLLVMOperand()->mSize) == Rows * Columns &&
             "the result has another type than the instruction says");
      const llvm::Value *First = O->getLLVMOperand()->mValues[0];
      const SPVTypeKind Kind = getScalarType(Type).kind;
      // Floats must match in both directions. With integers just i1 is tested: it has to be a
      // bool, while a bool may also come as a wider integer.
      assert(
          (!First || (First->getType()->isFPOrFPVectorTy() == (Kind == SPVTypeKind::Float) &&
                      (!First->getType()->isIntOrIntVectorTy(1) || Kind == SPVTypeKind::Bool))) &&
          "the result is of another kind than the instruction says");
    }
    if (Type.kind == SPVTypeKind::Array || Type.kind == SPVTypeKind::Struct) {
      const llvm::Value *Whole = O->getLLVMOperand()->mValues[0];
      assert((!Whole || Whole->getType()->isAggregateType()) &&
             "the result is a number, where the instruction says that it has parts");
    }
    if (Type.kind == SPVTypeKind::CooperativeMatrix) {
      // Not a mere check: it works on the operand itself and must also run where assertions are
      // off. mMap is read after it.
      setWholeMatrix(*O);
      const auto *Ty = cast<VectorType>(mTypeManager.getCachedLLVMType(TypeId->second, false));
      const llvm::Value *Matrix = O->getLLVMOperand()->mMap;
      assert(Matrix &&
             cast<VectorType>(Matrix->getType())->getElementCount() == Ty->getElementCount() &&
             "the result is no cooperative matrix, as the instruction says");
    }
    assert((Type.kind <= SPVTypeKind::Matrix || isAggregate(Type) ||
            Type.kind == SPVTypeKind::CooperativeMatrix ||
            Type.kind == SPVTypeKind::AccelerationStructure) &&
           "the result is a number, where the instruction says that it has an address");
  }
  // Replaces an earlier operand of the id, which bindRayVariables needs when it binds the same
  // variables in the next function.
  mValues[id] = O;
  return true;
}

uint64_t SPVCodegen::getConstantValue(uint32_t id) const {
  auto Found = mConstantValues.find(id);
  assert(Found != mConstantValues.end() && "an operand must be an integer constant");
  return Found->second;
}

//===----------------------------------------------------------------------===//
// Names, sources, extensions
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitDebug(SPVWords operands, uint32_t opcode) {
  constexpr size_t LongestName = 1024; // each member of a block repeats that of the block
  switch (opcode) {
  // mNames keeps a pointer and no copy, so the text has to stay in memory as long as names are
  // looked up.
  case OpName:
    // A name in the form of our own could be that of something else.
    if (const StringRef Name = readText(operands.drop_front());
        !Name.empty() && Name.size() <= LongestName && !Name.contains(UniqueEnding))
      mNames[operands[0]] = Name.data();
    return true;
  case OpMemberName:
    if (const StringRef Name = readText(operands.drop_front(2)); Name.size() <= LongestName)
      mTypeManager.setMemberName(operands[0], operands[1], Name);
    return true;
  case OpLine: // file, line, column
    pushLineInfo(operands[1], true);
    return true;
  case OpNoLine:
    popLineInfo(true);
    return true;
  default: // texts that nobody reads
    return true;
  }
}

bool SPVCodegen::visitExtension(SPVWords operands, uint32_t opcode) {
  switch (opcode) {
  case OpExtension:
    return true;
  case OpExtInstImport:
    // OpExtInst names its set by this id, so the import has to be read before.
    mExtInstSets[operands[0]] = readText(operands.drop_front());
    return true;
  case OpExtInst:
    return visitExtInst(operands);
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Decorations
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitAnnotation(SPVWords operands, uint32_t opcode) {
  // Makes the record at the first decoration of an id. Records are held by pointer, so one that
  // findDecoration has returned stays valid while the table grows; the group cases below rely on
  // that.
  auto GetRecord = [&](uint32_t Id) -> DecorationInfo & {
    std::unique_ptr<DecorationInfo> &Record = mDecorations[Id];
    if (!Record)
      Record = std::make_unique<DecorationInfo>();
    return *Record;
  };
  const bool IgnoreRelaxed =
      mExecutionModel == ModelVertex && mCGHelper.getCompileData().WAIgnoreVSRelaxedPDecoration;

  auto Apply = [&](DecorationInfo &Record, SPVWords Words) {
    const uint32_t Decoration = Words[0];
    // Number 0 is RelaxedPrecision. Dropping it here keeps it out of the record, so
    // isRelaxedPrecision won't find it later.
    if (Decoration == 0 && IgnoreRelaxed)
      return;
    // A decoration without an operand is applied with 1, so that it reads as set, while a binding
    // of 3 is applied with 3.
    if (!Record.apply(Decoration, Words.size() > 1 ? Words[1] : 1))
      return;
    if (Decoration == 29) // a stream
      setGeometryStreamActive(mCGHelper, Record.Stream, true);
    assert((Decoration != 40 || capabilityFlags.floatControls2) &&
           "Need floatControls2 capability!");
  };

  switch (opcode) {
  case OpDecorate:
    Apply(GetRecord(operands[0]), operands.drop_front());
    return true;
  case OpMemberDecorate:
    Apply(GetRecord(operands[0]).getMember(operands[1]), operands.drop_front(2));
    return true;
  case OpGroupDecorate:
    // Copies what the group has at this moment; SPIR-V puts a group's decorations ahead of its
    // use. A group without a record has nothing to give.
    if (const DecorationInfo *Group = findDecoration(operands[0]))
      for (uint32_t Target : operands.drop_front())
        GetRecord(Target).merge(*Group);
    return true;
  case OpGroupMemberDecorate:
    // Targets come in pairs of structure and member: 20, 0, 20, 1 behind the group means members 0
    // and 1 of structure 20.
    if (const DecorationInfo *Group = findDecoration(operands[0]))
      for (SPVWords Pairs = operands.drop_front(); !Pairs.empty(); Pairs = Pairs.drop_front(2))
        GetRecord(Pairs[0]).getMember(Pairs[1]).merge(*Group);
    return true;
  default: // a group is decorated like any other id
    return true;
  }
}

//===----------------------------------------------------------------------===//
// Kernels
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitGroupInst(SPVWords operands, uint32_t opcode) {
  // Like the two handlers below, refuses its whole category, so a shader that reaches such an
  // instruction fails with its name in the message.
  return reportUnsupportedInstruction(opcode);
}

bool SPVCodegen::visitDeviceEnqueueInst(SPVWords operands, uint32_t opcode) {
  return reportUnsupportedInstruction(opcode);
}

bool SPVCodegen::visitPipeInst(SPVWords operands, uint32_t opcode) {
  return reportUnsupportedInstruction(opcode);
}

} // namespace zcc

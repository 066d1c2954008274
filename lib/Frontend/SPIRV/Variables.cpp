//===- Variables.cpp - From OpVariable to a symbol and its storage ---------===//
//
// Where a variable lives depends on its storage class: a local variable on the stack,
// a resource or an interface variable in a global with a symbol, a block in an address
// space of its own. Blocks have files of their own.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Variables.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/MeshShaders.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Slots.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/SPIRVSymbolType.h"

using namespace llvm;
namespace Most = zgpu::Most;

namespace zcc {

// Checks the variable, fills its entry in mPointerLayouts, then hands it to one declare method
// chosen by storage class, whose result becomes the result here. The checks come first because a
// rejected variable must leave no layout and no queued mesh value behind.
bool SPVCodegen::visitVariable(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t StorageClass = operands[0];
  SPVWords Initializer = operands.drop_front();
  // A pointer type keeps its storage class in data1 and the id of the type it points to in data2.
  // The rest of the file relies on R.type->data2 being that pointee.
  assert(R.type->kind == SPVTypeKind::Pointer && R.type->data1 == StorageClass &&
         "the type of a variable is no pointer of its storage class");
  // Function storage is legal only inside a function body, and the other classes only outside one.
  // mCurrentFunctionId equals NoId while no function is being translated, so the two sides have to
  // agree.
  assert((StorageClass == StorageClassFunction) == (mCurrentFunctionId != NoId) &&
         "a variable stands where its storage class can't be");
  assert((Initializer.empty() || (Initializer.size() == 1 &&
                                  isSameInMemory(getTypeIdOf(Initializer[0]), R.type->data2))) &&
         "the initial value of a variable has another type");
  if (const DecorationInfo *Decoration = findDecoration(R.id)) {
    if (!checkBuiltIn(Decoration->BuiltIn, R.type->data2, StorageClass, /*isMember=*/false))
      return false;
    assert((!Decoration->has(DecoPatch) || mExecutionModel == ModelTessellationControl ||
            mExecutionModel == ModelTessellationEvaluation) &&
           "only tessellation has patches");
  }
  // A mesh shader has such a value for each vertex, and writes only some.
  const bool IsPerVertex = mExecutionModel == ModelMeshEXT && StorageClass == StorageClassOutput &&
                           getType(R.type->data2).kind == SPVTypeKind::Array;
  // For an array over vertices data1 is the element type, so the limit below measures what one
  // vertex carries. An output of 64 vec4 is measured as one vec4, not as 64 of them.
  const uint32_t ValueId = IsPerVertex ? getType(R.type->data2).data1 : R.type->data2;
  if ((StorageClass == StorageClassInput || StorageClass == StorageClassOutput) &&
      mTypeManager.getComponentCount(ValueId) > Most::VaryingParts) {
    // A variable need not have a name, and Twine can't be built from a null pointer, hence the
    // empty text in the message.
    const char *Name = mNames.lookup(R.id);
    return reportLimit("the variable '" + Twine(Name ? Name : "") + "' has more than " +
                       Twine(Most::VaryingParts) + " numbers and vectors");
  }
  if (mExecutionModel == ModelMeshEXT && StorageClass == StorageClassOutput &&
      !Initializer.empty()) {
    // Keeps the variable and its initial value as a pair for later and empties the local list. The
    // declare methods below then see no initializer and don't store it a second time.
    mMeshInitialValues.emplace_back(R.id, Initializer[0]);
    Initializer = {};
  }

  // A reference, so that the cases below can still adjust the entry. Everything in it has to be
  // set before a declare method is called, since those return directly and nothing is corrected
  // afterwards.
  PointerLayout &Layout = mPointerLayouts[R.id];
  Layout = getDefaultLayout(R.typeId);
  // Others may change an image, but not which one it is.
  Layout.isVolatile = !isOwnMemory(StorageClass) && StorageClass != StorageClassUniformConstant &&
                      isDecorated(R.id, DecoWatched);

  // Cases that return are finished here. Inputs, outputs, private variables, uniform constants and
  // workgroup variables match no case and go on to the tests below the switch.
  switch (StorageClass) {
  case StorageClassUniform:
  case StorageClassPushConstant:
  case StorageClassStorageBuffer:
    return declareBufferBlockVariable(R, StorageClass);
  case StorageClassCallableDataKHR:
  case StorageClassIncomingCallableDataKHR:
  case StorageClassRayPayloadKHR:
  case StorageClassHitAttributeKHR:
  case StorageClassIncomingRayPayloadKHR:
  case StorageClassShaderRecordBufferKHR:
    // Of the six classes handled here only the shader record buffer is addressed by byte offsets;
    // payloads, callable data and hit attributes are not.
    Layout.byteOffsets = StorageClass == StorageClassShaderRecordBufferKHR;
    return declareRayTracingVariable(R, StorageClass);
  case StorageClassTaskPayloadWorkgroupEXT:
    declareTaskPayload(R);
    return true;
  case StorageClassFunction:
    return declareLocalVariable(R, Initializer);
  case StorageClassTileAttachmentTESSALY:
    // A tile attachment that is a storage block is treated like a buffer, with byte offsets. The
    // others leave the switch and can reach createResourceSymbol by way of declareVariableSymbol.
    if (isTileAttachmentStorageBlock(R, StorageClass)) {
      Layout.byteOffsets = true;
      return declareBufferBlockVariable(R, StorageClass);
    }
    break;
  }
  // Blocks have to be picked out before the last line, because declareVariableSymbol makes a
  // single symbol for the whole variable.
  if (isIoBlockVariable(R, StorageClass))
    return declareIoBlockVariable(R, StorageClass, Initializer);
  // Only workgroup variables that are blocks share the memory at address 0. A plain workgroup
  // variable goes on and gets a symbol and storage of its own.
  if (isWorkgroupBlockPointer(R.typeId)) {
    declareWorkgroupBlock(R, Initializer);
    return true;
  }
  return declareVariableSymbol(R, StorageClass, Initializer);
}

//===----------------------------------------------------------------------===//
// Variables with a symbol
//===----------------------------------------------------------------------===//

/// What a variable's type, decorations and built-in make of it. None for a built-in that isn't
/// supported.
std::optional<SPVCodegen::VariableInfo> SPVCodegen::describeVariable(const SPVResult &R,
                                                                     uint32_t storageClass,
                                                                     const DecorationInfo *Found) {
  // Lets everything below read decoration fields without testing Found for null.
  static const DecorationInfo Undecorated;
  const DecorationInfo &Decoration = Found ? *Found : Undecorated;
  uint32_t PointeeId = R.type->data2;
  const bool IsMeshOutput = storageClass == StorageClassOutput && mExecutionModel == ModelMeshEXT;
  // Such variables are arrays over vertices or primitives, while the symbol describes one element.
  // For an input of type vec4[3] PointeeId becomes vec4, and since it is kept in Info,
  // declareStorage also picks the stored type of a single vec4.
  if (Decoration.has(DecoPerVertexKHR) || IsMeshOutput) {
    assert(getType(PointeeId).kind == SPVTypeKind::Array && "an arrayed variable is no array");
    PointeeId = getType(PointeeId).data1;
  }

  const SPVTypeRecord &Pointee = getType(PointeeId);
  uint32_t Precision = getPrecisionOfDecoration(Found);
  // A combined image and sampler keeps the precision of its decoration as it is. The rest is
  // adjusted to the storage class first, and the two rules after this one may still raise the
  // result to high precision.
  if (Pointee.kind != SPVTypeKind::SampledImage)
    Precision = getSymbolPrecision(Precision, storageClass);
  // Whoever reads a pointer from a variable, PHI or function can't see how wide the elements are.
  if (storageClass == StorageClassWorkgroup && capabilityFlags.variablePointers)
    Precision = EvpqHigh;
  // Several variables may stand for one built-in value, which has all its bits.
  if (storageClass == StorageClassInput && Decoration.BuiltIn != DecorationInfo::None)
    Precision = EvpqHigh;
  // One built-in can map to different qualifiers: clip distances, for example, have one for
  // reading and another for writing. That is why the storage class, the stage and the
  // per-primitive decoration are passed along.
  const uint32_t Qualifier = mapBuiltInToQualifier(
      Decoration.BuiltIn, storageClass, mExecutionModel, Decoration.has(DecoPerPrimitiveEXT));
  // declareVariableSymbol takes the empty result as a reason to skip the variable, not as an
  // error, so the variable ends up without a symbol.
  if (Qualifier == UnsupportedBuiltInQualifier)
    return std::nullopt;
  VariableInfo Info{R.id,
                    storageClass,
                    PointeeId,
                    &Pointee,
                    Decoration,
                    Decoration.BuiltIn,
                    Qualifier,
                    mapStorageClassToStorageKind(storageClass, mExecutionModel),
                    makeSymbolTypeFromTypeId(mTypeManager, PointeeId, Qualifier, Precision),
                    0,
                    {}};
  // The steps from here on build on each other: the flags come first, then the width bits are
  // settled, and only then can the scalar type and the narrow mark be derived from them.
  getTypeFlagsForSymbolType(mCGHelper, Info.type, Info.flags);
  uint32_t WidthFlags = 0;
  mTypeManager.getTypeFlags(PointeeId, WidthFlags);
  // Only the width bits are taken over from the SPIR-V type. Its other flags are masked out, so
  // those that came from the symbol type stay as they are.
  Info.flags |= WidthFlags & (TypeFlag::Bits16 | TypeFlag::Bits8 | TypeFlag::Bits64);
  if (WidthFlags & TypeFlag::Bits64) // medium precision is one of 32 bits
    Info.flags &= ~TypeFlag::Bits16;
  Info.scalarType = zcc::getScalarType(mCGHelper, Info.flags);
  // Tells only that the value has 8 or 16 bits. Whether memory may be that narrow as well is
  // decided in declareStorage.
  Info.narrow = Info.flags & (TypeFlag::Bits16 | TypeFlag::Bits8);
  // Has to come after the record is built, because the name depends on the id, storage class,
  // built-in, qualifier and decorations in it.
  Info.name = getVariableName(Info);
  return Info;
}

/// Is it a built-in array over the vertices of a patch or primitive?
static bool isPerVertexArray(const SymbolType &Type, uint32_t Qualifier, uint32_t ExecutionModel) {
  // A type without array dimensions has a null pointer here, which counts as zero dimensions.
  const size_t Dimensions = Type.arrayDimensions ? Type.arrayDimensions->size() : 0;
  switch (Qualifier) {
  case EvqPosition:
  case EvqPointSize:
    // A position is a vector and a point size a single number, so one dimension is already the one
    // over vertices.
    return Dimensions > 0;
  case EvqClipDistanceIn:
  case EvqCullDistanceIn:
    // Clip and cull distances are arrays of floats by themselves, so it takes a second dimension
    // to make them per vertex: float[4] is one vertex's value, float[3][4] belongs to three
    // vertices. The fragment stage is left out, even with two dimensions.
    return Dimensions > 1 && ExecutionModel < ModelFragment;
  case EvqClipDistanceOut:
  case EvqCullDistanceOut:
    return Dimensions > 1;
  default:
    return false;
  }
}

// Describes the variable, then takes one of two ways. Per-vertex built-ins and patch variables get
// an interface symbol and are finished. The others get a symbol from the switch by storage class,
// and declareStorage then gives that symbol its global, operand and initial value.
bool SPVCodegen::declareVariableSymbol(const SPVResult &R, uint32_t storageClass,
                                       SPVWords initializer) {
  const DecorationInfo *Found = findDecoration(R.id);
  const uint32_t BuiltIn = Found ? Found->BuiltIn : uint32_t(NoId);
  if (BuiltIn >= BuiltInPrimitivePointIndicesEXT && BuiltIn <= BuiltInPrimitiveTriangleIndicesEXT &&
      BuiltIn != NoId)
    return true; // stores to them are calls
  // An unsupported built-in is no failure: the method returns true and enters nothing in mSymbols,
  // so code that looks the variable up there must be ready to find nothing.
  std::optional<VariableInfo> Described = describeVariable(R, storageClass, Found);
  if (!Described)
    return true;
  VariableInfo &Info = *Described;

  // The execution models for tessellation control, tessellation evaluation and geometry are
  // consecutive numbers, so a range covers exactly these three.
  const bool IsTessellationOrGeometry =
      mExecutionModel >= ModelTessellationControl && mExecutionModel <= ModelGeometry;
  // What is recorded is the mere presence of the named metadata. It gets no operands here, and
  // further variables with a component find the node that already exists.
  if (IsTessellationOrGeometry && Info.decoration.Component < 4) {
    if (storageClass == StorageClassInput)
      getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::GsTesTcsInComp);
    else if (storageClass == StorageClassOutput)
      getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::GsTesTcsOutComp);
  }

  const bool IsPerVertex = isPerVertexArray(Info.type, Info.qualifier, mExecutionModel);
  // Built-ins such as the tessellation levels carry the patch decoration too. They must keep the
  // qualifier of their built-in, so only variables without one count as patch variables.
  const bool IsPatch = Info.decoration.has(DecoPatch) && BuiltIn == NoId;
  if (IsPerVertex || IsPatch) {
    if (IsPatch)
      Info.qualifier = storageClass == StorageClassInput ? EvqPatchInput : EvqPatchOutput;
    // The type was made with the qualifier known at that time. For a patch variable it has just
    // changed, and the type has to follow before the symbol is created from it.
    Info.type.qualifier = Info.qualifier;
    Symbol *Sym =
        createInterfaceSymbol(Info.qualifier, storageClass, Info.name, Info.type, Info.decoration,
                              IsPerVertex, getLLVMTypeForTypeId(mCGHelper, Info.pointeeId, false));
    if (!Sym)
      return false;
    if (IsPerVertex) { // as if it were a member of gl_in or gl_out
      Sym->blockMemberIndex = Info.qualifier;
      Sym->flags |= SymbolFlag::isIOBlock;
    }
    mSymbols[R.id] = Sym;
    return true;
  }

  // Each case that goes on has to leave a symbol in Info.symbol, because declareStorage writes
  // through it without asking for null.
  switch (storageClass) {
  case StorageClassInput:
    createInputSymbol(Info);
    if (!Info.symbol)
      return true; // another variable stands for the same built-in
    break;
  case StorageClassOutput:
    createOutputSymbol(Info);
    break;
  case StorageClassUniformConstant:
  case StorageClassTileAttachmentTESSALY:
    createResourceSymbol(Info);
    break;
  case StorageClassWorkgroup:
    Info.category = zgpu::LGT_SHARED;
    Info.symbol = mSymbolManager.createSymbol(Info.type, 0);
    break;
  case StorageClassPrivate:
    if (Info.qualifier != EvqTemporary)
      return false;
    if (Info.pointee->kind == SPVTypeKind::CooperativeMatrix)
      Info.category = 38;
    Info.symbol = mSymbolManager.createSymbol(Info.type, 0);
    break;
  default:
    return false;
  }
  return declareStorage(Info, initializer);
}

// Picks the first of three kinds of name that applies: the fixed name of a built-in, a name made
// from the location for other inputs and outputs, or a unique name. A built-in for which
// getBuiltInName returns null falls through to the unique name.
std::string SPVCodegen::getVariableName(VariableInfo &Info) {
  const DecorationInfo &Decoration = Info.decoration;
  const bool IsInterface =
      Info.storageClass == StorageClassInput || Info.storageClass == StorageClassOutput;

  if (Info.builtIn != NoId && getBuiltInName(Info.builtIn)) {
    // The name of the built-in alone isn't enough in two cases. The primitive id read by a
    // geometry shader and the sample mask read as an input have names that end in "In".
    if (Info.qualifier == EvqPrimitiveIDIn && mExecutionModel == ModelGeometry)
      return "gl_PrimitiveIDIn";
    return Info.qualifier == EvqSampleMaskIn ? "gl_SampleMaskIn" : getBuiltInName(Info.builtIn);
  }
  if (IsInterface && Info.builtIn == NoId) {
    // The location is the one part that the name below can't do without. An unnamed input would
    // have nothing else to tell it from the next.
    assert(Decoration.Location != DecorationInfo::None &&
           "invalid test for vulkan , all input/outputs should have location");
    const char *GivenName = mNames.lookup(Info.id);
    std::string Name = GivenName ? GivenName : "";
    // An output called "color" at location 1, component 2 becomes "color_o_loc1_comp2". An unnamed
    // input at location 0 becomes "v_loc0", without a leading underscore.
    Name += (Name.empty() ? "" : "_");
    Name += Info.storageClass == StorageClassOutput ? "o" : "v";
    Name += "_loc" + std::to_string(Decoration.Location);
    if (Decoration.Component != DecorationInfo::None)
      Name += "_comp" + std::to_string(Decoration.Component);
    // Two outputs may share a location and differ only in their index, so the index has to be part
    // of the name. Index 0 is left out, whereas an explicit component 0 is written.
    if (Decoration.getIndex())
      Name += "_index" + std::to_string(Decoration.getIndex());
    if (Decoration.has(DecoPatch))
      Name += "_patch";
    return Name;
  }
  return getUniqueName(Info.id);
}

/// For what nobody looks up by its name. People read the first part. No shader can write the rest,
/// so that the name meets neither built-ins, nor functions, nor other variables of the same name.
std::string SPVCodegen::getUniqueName(uint32_t id) const {
  // An id occurs once in a module, so ending in it is enough to make the name unique. Without a
  // given name, id 42 yields "$v42".
  const char *GivenName = mNames.lookup(id);
  return GivenName ? std::string(GivenName) + UniqueEnding + std::to_string(id)
                   : "$v" + std::to_string(id);
}

/// Textures, samplers, images and loose uniforms.
bool SPVCodegen::createResourceSymbol(VariableInfo &Info) {
  const DecorationInfo &Decoration = Info.decoration;
  // Writes through Info.symbol, so it can be called only after the branch has created its symbol.
  auto SetBinding = [&] {
    Info.symbol->bindingSet = Decoration.getDescriptorSet();
    Info.symbol->binding = Decoration.Binding;
  };

  // The kinds are tested one after another, and whatever is no texture, sampler, acceleration
  // structure or image is taken for a loose uniform at the end. A new opaque kind needs its own
  // branch before that point.
  if (Info.type.isSamplerOrTexture()) {
    const unsigned Slot =
        Info.type.isTexture() ? mSymbolManager.mNextSampler : mSymbolManager.mNextTextureSlot;
    Info.symbol = mSymbolManager.createSymbol(Info.type, Slot);
    if (Info.type.isTexture()) {
      Info.slot = assignTextureSlots(mCGHelper, Info.symbol, mSymbolManager.mNextSampler);
    } else {
      Info.slot = allocateTextureSlots(mCGHelper, Info.type.getLocationCount(), false);
    }
    mSymbolManager.addSampler(Info.symbol);
    // A sampler without a texture has a category of its own. Textures and combined ones share the
    // other.
    Info.category =
        Info.pointee->kind == SPVTypeKind::Sampler ? zgpu::LGT_CONST_27 : zgpu::LGT_SAMPLER;
    Info.symbol->numLocations = mTypeManager.getComponentCount(Info.pointeeId);
    SetBinding();
    Info.symbol->inputAttachmentIndex = Decoration.InputAttachmentIndex;
    if (Decoration.InputAttachmentIndex != DecorationInfo::None)
      Info.symbol->flags |= SymbolFlag::isInputAttachment;
    return true;
  }

  // Uses a counter of its own for the slot, and is listed among the unknown symbols rather than
  // with samplers or images.
  if (Info.getDimension() == ST_ACCELERATION_STRUCTURE) {
    Info.symbol =
        mSymbolManager.createSymbol(Info.type, mSymbolManager.mAccelerationStructureCount);
    Info.symbol->numLocations = mTypeManager.getComponentCount(Info.pointeeId);
    SetBinding();
    mSymbolManager.addUnknownSymbol(Info.symbol);
    Info.category = zgpu::LGT_ACCELERATION_STRUCTURE;
    return true;
  }

  if (Info.type.isImage()) {
    ImageInfo Image;
    mTypeManager.getImageInfo(Info.pointee, Image);
    // For an array of images the operands that matter belong to the element type, so one array
    // level is taken off first.
    const SPVTypeRecord &Type =
        Info.pointee->kind == SPVTypeKind::Array ? getType(Info.pointee->data1) : *Info.pointee;
    Info.symbol = mSymbolManager.createSymbol(Info.type, 0);
    // The operand may be absent, so the size is asked first. 0 marks the image as read only, 1 as
    // write only, and from 2 on neither flag is set.
    if (Type.operands.size() > 6 && Type.operands[6] < 2)
      Info.symbol->flags |= Type.operands[6] ? SymbolFlag::isWriteOnly : SymbolFlag::isReadOnly;
    if (isDecorated(Info.id, DecoCoherent))
      Info.symbol->flags |= SymbolFlag::isCoherent;
    if (isDecorated(Info.id, DecoVolatile))
      Info.symbol->flags |= SymbolFlag::isVolatile;
    Info.symbol->flags |= SymbolFlag::useUAVSlot;
    Info.symbol->numLocations = Info.type.getLocationCount();
    Info.symbol->setLocation(Decoration.Location, int8_t(Decoration.Component));
    Info.symbol->formatCode = mapImageFormat(Image.format);
    Info.symbol->imageAttachmentIndex = Decoration.WeightTexture;
    SetBinding();
    mSymbolManager.addImage(Info.symbol);
    Info.category = zgpu::LGT_TEXTURE;
    return true;
  }

  Info.symbol = mSymbolManager.createSymbol(Info.type, 15);
  // All loose uniforms become members of this one block. The first of them creates it, later ones
  // get the same block back.
  Info.symbol->m_containingUBO = getOrCreateUniformBlock(mCGHelper, "$DefaultUBO", nullptr, 15);
  Info.symbol->setLocation(Decoration.Location, int8_t(Decoration.Component));
  Info.symbol->numLocations = Info.symbol->numSubelements =
      mTypeManager.getLeafElementCount(Info.pointeeId);
  // Takes the present count as the index of this member and then raises it, so that no two loose
  // uniforms get the same index.
  Info.symbol->structMemberIndex = mSymbolManager.mDefaultMemberCount++;
  Info.symbol->flags |= SymbolFlag::isRootUniform;
  markUsed(Info.symbol);
  mSymbolManager.addDefaultUniform(Info.symbol);
  Info.category = zgpu::LGT_UNIFORM;
  return true;
}

//===----------------------------------------------------------------------===//
// Storage
//===----------------------------------------------------------------------===//

/// A function that gets a pointer to shared memory can't know which variable it is. So all have the
/// width of their types.
bool SPVCodegen::isSharedMemoryPassed() const {
  return any_of(mScan.mFunctionParamMap, [&](const auto &Function) {
    return any_of(Function.second, [&](const SPVModuleScan::Parameter &Parameter) {
      // A type without a record counts as a pointer to shared memory. That is the careful answer:
      // full width suits every function, while a narrow variable would not match a function that
      // expects the width of the type.
      const SPVTypeRecord *Type = mTypeManager.getTypeRecord(Parameter.typeId);
      return !Type || // it comes behind the variable
             (Type->kind == SPVTypeKind::Pointer && Type->data1 == StorageClassWorkgroup);
    });
  });
}

// Creates the global for a symbol, ties global, operand and symbol together and enters the symbol
// in mSymbols. Info.symbol and Info.category must be set, as must the slot and location bits where
// the kind has them, because they are packed into the location word here.
bool SPVCodegen::declareStorage(VariableInfo &Info, SPVWords initializer) {
  Symbol *Sym = Info.symbol;
  Sym->name = Info.name;
  Sym->category = Info.category;

  // Lists the cases in which the narrow form must not reach memory. A narrow private float may be
  // stored in fewer bits, but a workgroup float in a module with atomics keeps the width of its
  // type.
  const bool NeedsFullWidth =
      Info.isOpaque() || Info.interpolated || Info.category == zgpu::LGT_UNIFORM ||
      Info.category == zgpu::LGT_STORAGE_BUFFER ||
      (Info.category == zgpu::LGT_SHARED && (mScan.mHasAtomics || isSharedMemoryPassed()));
  llvm::Type *Ty = Info.qualifier == EvqFace // the face is a register of 16 bits
                       ? mCGHelper.mInt16Ty
                       : getStoredType(mCGHelper, Info.pointeeId, Info.narrow && !NeedsFullWidth);

  // A constant becomes the initial value of the global. Anything else is stored, and so is the
  // address of another variable.
  Constant *InitialValue = nullptr;
  // The constant comes in the form of a whole value, which may differ from the stored type, for
  // instance when storage is narrow. It is converted then, since a global and its initial value
  // must have the same type.
  if (!initializer.empty() && Info.pointee->kind != SPVTypeKind::Pointer)
    if (auto *C = dyn_cast<Constant>(getWholeValue(initializer[0])))
      InitialValue = C->getType() == Ty ? C : convertAggregate(mCGHelper, C, Ty, true);

  LLVMOperand Record = declareVariable(mCGHelper, Info.name, Info.scalarType, Sym, Ty,
                                       Info.interpolated, InitialValue);
  if (Info.isOpaque()) {
    // For opaque variables the 16-bit flag is set anew and depends on the relaxed precision
    // decoration alone, whatever was derived from the type before.
    Info.flags &= ~TypeFlag::Bits16;
    if (Info.decoration.has(DecoRelaxedPrecision))
      Info.flags |= TypeFlag::Bits16;
    // Looks the global up by name, so it has to come after declareVariable, which was given that
    // name.
    if (Info.type.isImage() && Info.decoration.has(DecoAliased))
      mAliasedImages.push_back(mCGHelper.getModule()->getNamedGlobal(Info.name));
  }
  Operand *O = mCGHelper.createOperand(Record, Info.flags, Sym);
  Sym->operand = O;
  // Opaque variables and system slots put their slot number into the word as it is, the others
  // four times that number: slot 3 gives 3 or 12. The qualifier is widened to 64 bits before the
  // shift so that no high bits are lost.
  const bool IsPlainSlot = Info.isOpaque() || Info.locationBits & LocationField::SystemSlot;
  Sym->locationWord = Info.locationBits | uint64_t(Info.qualifier) << LocationField::Qualifier |
                      (IsPlainSlot ? Info.slot : Info.slot * 4);

  // The face gets another operand in place of the first one. Both O and the symbol must point to
  // the new one, because the flags set below and later reads through the symbol would otherwise
  // miss it.
  if (Info.qualifier == EvqFace)
    Sym->operand = O = storeFrontFacing(mCGHelper, O);
  else if (Info.qualifier == EvqFragCoord)
    patchFragCoordInput(O);
  O->set(OperandFlag::Constant, Info.category == zgpu::LGT_UNIFORM);
  O->set(OperandFlag::ConvertAfterLoad, Info.interpolated);
  O->set(OperandFlag::VectorForm, Info.pointee->kind == SPVTypeKind::CooperativeMatrix);
  setMatrixShape(O, *Info.pointee);

  mSymbols[Info.id] = Sym;
  // Covers what could not become the initial value of the global. A pointer is stored as an
  // operand, any other value that is not constant as a typed value. If InitialValue is set,
  // nothing is stored, as the global already starts with it.
  if (!initializer.empty() && Info.pointee->kind == SPVTypeKind::Pointer)
    storeOperand(O, Info.pointeeId, PointerLayout(), initializer[0]);
  else if (!initializer.empty() && !InitialValue)
    storeTypedValue(Info.pointeeId, O->getAddress(), getWholeValue(initializer[0]),
                    PointerLayout());

  // Unsigned fragment outputs are listed by their global in named metadata, which again relies on
  // the global existing under Info.name.
  if (Info.qualifier == EvqFragOut && Info.flags & TypeFlag::Unsigned)
    getModule()
        ->getOrInsertNamedMetadata(zgpu::ModuleName::SymbolsUnsigned)
        ->addOperand(MDNode::get(getModule()->getContext(),
                                 ValueAsMetadata::get(getModule()->getNamedValue(Info.name))));
  addTransformFeedback(Info);
  // Must come after the operand has been set, because the address of a layer or viewport index is
  // read from it.
  noteStreamOutput(Sym, Info.decoration.Stream);
  return true;
}

// Remembers, for each vertex stream of a geometry shader, the global that holds its layer and the
// one that holds its viewport index. Other stages return at once, before mGSData is touched.
void SPVCodegen::noteStreamOutput(const Symbol *Sym, uint32_t stream) {
  if (mExecutionModel != ModelGeometry)
    return;
  GeometryRecord &Record = *mCGHelper.mGSData;
  // An output without a stream decoration belongs to stream 0. The result indexes fixed arrays,
  // which is why it must be below NumStreams.
  const uint32_t Stream = stream == DecorationInfo::None ? 0 : stream;
  assert(Stream < GeometryRecord::NumStreams && "a vertex stream that isn't there");
  // The cast demands that the address is the global itself and not a pointer into one. A second
  // such variable for the same stream would replace the first.
  if (Sym->qualifier == EvqLayer)
    Record.Layer[Stream] = cast<GlobalVariable>(Sym->operand->getAddress());
  else if (Sym->qualifier == EvqViewportIndex)
    Record.ViewportIndex[Stream] = cast<GlobalVariable>(Sym->operand->getAddress());
}

void SPVCodegen::addTransformFeedback(const VariableInfo &Info) {
  // getNamedMetadata returns null when nobody has created the node, and it doesn't create one. So
  // the existence of the node decides whether outputs are recorded at all, and an output without
  // an offset is never captured.
  NamedMDNode *Feedback = getModule()->getNamedMetadata(zgpu::ModuleName::TransformFeedback);
  if (!Feedback || Info.storageClass != StorageClassOutput ||
      Info.decoration.Offset == DecorationInfo::None)
    return;
  auto Word = [&](uint32_t Value) {
    return ConstantAsMetadata::get(ConstantInt::get(mCGHelper.mInt32Ty, Value));
  };
  const DecorationInfo &D = Info.decoration;
  // The order of the operands is global, buffer, offset, stride, stream, and two empty places. An
  // output with buffer 1, offset 16, stride 32 and no stream gives the global, 1, 16, 32, 0, null,
  // null.
  Feedback->addOperand(
      MDNode::get(getModule()->getContext(),
                  {ValueAsMetadata::get(getModule()->getNamedValue(Info.name)), Word(D.XfbBuffer),
                   Word(D.Offset), Word(D.XfbStride),
                   Word(D.Stream == DecorationInfo::None ? 0 : D.Stream), nullptr, nullptr}));
  Info.symbol->flags |= SymbolFlag::isBoundedToTF;
}

//===----------------------------------------------------------------------===//
// Variables without a symbol
//===----------------------------------------------------------------------===//

Operand *SPVCodegen::createLocalVariable(uint32_t typeId, bool relaxed) {
  // The memory type and the flags below are worked out separately from the same relaxed argument
  // and must agree, or loads and stores would use another width than the memory has.
  llvm::Type *Ty = getStoredType(mCGHelper, typeId, relaxed);
  uint32_t Flags = 0;
  mTypeManager.getTypeFlags(typeId, Flags);
  Flags &= ~TypeFlag::Numeric;
  // Relaxed precision concerns values of 32 bits. A type of 8 or 64 bits keeps its own width, so
  // it must not be marked as 16 bits as well.
  if (relaxed && !(Flags & (TypeFlag::Bits8 | TypeFlag::Bits64)))
    Flags |= TypeFlag::Bits16;
  return createPointerOperand(mCGHelper.createEntryAlloca(Ty), typeId, Flags);
}

bool SPVCodegen::declareLocalVariable(const SPVResult &R, SPVWords initializer) {
  const uint32_t PointeeId = R.type->data2;
  const bool Relaxed = getResultFlags(PointeeId, R.id) & TypeFlag::Bits16;
  Operand *O = createLocalVariable(PointeeId, Relaxed);
  setValue(R.id, O);
  // Even a constant has to be stored here, since stack memory, unlike a global, has no initial
  // value. The store stands where the variable is declared, so it runs on each call of the
  // function.
  if (!initializer.empty())
    storeTypedValue(PointeeId, O->getAddress(), getWholeValue(initializer[0]), PointerLayout());
  return true;
}

/// All workgroup blocks lie at address 0 of one memory.
void SPVCodegen::declareWorkgroupBlock(const SPVResult &R, SPVWords initializer) {
  const uint32_t BlockId = R.type->data2;
  // Must be set before the initial value is stored, because storeTypedValue gets this same layout
  // at the end.
  mPointerLayouts[R.id].byteOffsets = true;
  // The blocks overlap, so the memory needs the size of the largest and not the sum: blocks of 16
  // and 64 bytes need 64.
  mWorkgroupBlockSize = std::max(mWorkgroupBlockSize, getMemorySize(BlockId));
  // The null pointer is a real address here: the start of the workgroup memory in which the blocks
  // lie.
  Value *Address =
      Constant::getNullValue(getWorkgroupPointerTypeForTypeId(mCGHelper, R.typeId, false));
  setValue(R.id, createPointerOperand(Address, BlockId, 0));
  // Without an initial value nothing is written, so no barrier is needed either.
  if (initializer.empty())
    return;
  auto *initConst = dyn_cast<Constant>(getWholeValue(initializer[0]));
  assert(initConst && "WGBlockVariable's initializer isn't llvm const?");
  storeTypedValue(BlockId, Address, initConst, mPointerLayouts[R.id]);
  // Every invocation stores. Nobody may write before the last one has.
  generateBarrier(mCGHelper, EOpBarrier);
}

// The payload has no symbol. The global is made from the pointer type of the variable, while the
// operand is given the type behind the pointer, R.type->data2.
void SPVCodegen::declareTaskPayload(const SPVResult &R) {
  auto *blkPointerTy = dyn_cast<PointerType>(getLLVMTypeForTypeId(mCGHelper, R.typeId, false));
  assert(blkPointerTy && "blkTy must be pointer type");
  setValue(R.id, createPointerOperand(createMeshPayloadGlobal(mCGHelper, blkPointerTy),
                                      R.type->data2, 0));
}

} // namespace zcc

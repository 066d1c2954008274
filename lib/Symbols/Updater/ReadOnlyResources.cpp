//===- ReadOnlyResources.cpp - Buffers and images that nobody writes ------===//
//
// The driver can bind them in a faster way. A resource counts as written as soon as one
// stage writes it, so the sets are those of the whole program, and each stage adds to them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Accesses to buffers
//===----------------------------------------------------------------------===//

namespace {
enum class Access { None, Read, Write, Both };
struct BufferAccess {
  Access Kind = Access::None;
  const Value *Pointer = nullptr; ///< null: whatever a variable pointer leads to
};
} // namespace

static bool isOutOfBoundsAtomic(unsigned ID) {
  switch (ID) {
  case Intrinsic::zgpu_atomic_add_oob:
  case Intrinsic::zgpu_atomic_and_oob:
  case Intrinsic::zgpu_atomic_cmp_xchg_oob:
  case Intrinsic::zgpu_atomic_imax_oob:
  case Intrinsic::zgpu_atomic_imin_oob:
  case Intrinsic::zgpu_atomic_or_oob:
  case Intrinsic::zgpu_atomic_umax_oob:
  case Intrinsic::zgpu_atomic_umin_oob:
  case Intrinsic::zgpu_atomic_xchg_oob:
  case Intrinsic::zgpu_atomic_xor_oob:
  case Intrinsic::zgpu_atomic64_add_oob:
  case Intrinsic::zgpu_atomic64_and_oob:
  case Intrinsic::zgpu_atomic64_cmp_xchg_oob:
  case Intrinsic::zgpu_atomic64_dec_oob:
  case Intrinsic::zgpu_atomic64_imax_oob:
  case Intrinsic::zgpu_atomic64_imin_oob:
  case Intrinsic::zgpu_atomic64_inc_oob:
  case Intrinsic::zgpu_atomic64_or_oob:
  case Intrinsic::zgpu_atomic64_umax_oob:
  case Intrinsic::zgpu_atomic64_umin_oob:
  case Intrinsic::zgpu_atomic64_xchg_oob:
  case Intrinsic::zgpu_atomic64_xor_oob:
    return true;
  default:
    return false;
  }
}

static BufferAccess getBufferAccess(const Instruction &I, bool IsVulkan) {
  if (auto *Load = dyn_cast<LoadInst>(&I)) {
    // Some chips load bytes through a descriptor that can also write.
    bool CountsAsWrite = IsVulkan && Load->getType()->getScalarType()->isIntegerTy(8) &&
                         !getTargetFeatureFlag(ChipFlag::ZF_BYTE_LOADS_KEEP_BUFFERS_READ_ONLY);
    return {CountsAsWrite ? Access::Both : Access::Read, Load->getPointerOperand()};
  }
  if (auto *Store = dyn_cast<StoreInst>(&I))
    return {Access::Write, Store->getPointerOperand()};
  if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I))
    return {Access::Both, Atomic->getPointerOperand()};
  if (auto *Exchange = dyn_cast<AtomicCmpXchgInst>(&I))
    return {Access::Both, Exchange->getPointerOperand()};
  switch (unsigned ID = getIntrinsicID(&I)) {
  case Intrinsic::zgpu_coopmat_load:
    return {Access::Read, I.getOperand(1)};
  case Intrinsic::zgpu_coopmat_store:
    return {Access::Write, I.getOperand(1)};
  case Intrinsic::zgpu_store_uav:
    return {Access::Write, nullptr};
  case Intrinsic::zgpu_atomic_op_uav:
  case Intrinsic::zgpu_atomic64_op_uav:
    return {Access::Both, nullptr};
  default:
    return isOutOfBoundsAtomic(ID) ? BufferAccess{Access::Both, I.getOperand(0)} : BufferAccess();
  }
}

BufferUses collectBufferUses(const Module &M) {
  BufferUses Uses;
  SmallVector<BufferUse *, 16> UseOfSpace;
  if (const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases)) {
    Uses.reserve(Bases->getNumOperands()); // no entry moves
    for (const MDNode *Node : Bases->operands()) {
      auto *Variable = getListedVariable(Node);
      UseOfSpace.push_back(Variable ? &Uses[Variable] : nullptr);
    }
  }
  for (const Function &F : M)
    for (const Instruction &I : instructions(F)) {
      const unsigned ID = getIntrinsicID(&I);
      if (ID == Intrinsic::zgpu_vkptr_get_ssbo_offset)
        return BufferUses(); // such a pointer can lead into any buffer
      if (ID == Intrinsic::zgpu_get_ssbo_unsized_array_length)
        continue; // the descriptor has the answer
      const Access Kind = getBufferAccess(I, /*IsVulkan=*/false).Kind;
      const bool IsKnown = Kind != Access::None,
                 Reads = IsKnown ? Kind != Access::Write : I.mayReadFromMemory(),
                 Writes = IsKnown ? Kind != Access::Read : I.mayWriteToMemory();
      for (const Value *Operand : I.operands()) {
        auto *Pointer = dyn_cast<PointerType>(Operand->getType());
        if (!Pointer || !isNamedAddressSpace(Pointer->getAddressSpace()))
          continue;
        const unsigned Number = getNamedAddressSpaceNumber(Pointer->getAddressSpace());
        if (BufferUse *Use = Number < UseOfSpace.size() ? UseOfSpace[Number] : nullptr) {
          Use->IsRead |= Reads;
          Use->IsWritten |= Writes;
        }
      }
    }
  return Uses;
}

/// The address spaces, or variables, in the first node of a list.
static DenseSet<uint32_t> readAddressSpaces(const Module &M, StringRef List) {
  DenseSet<uint32_t> Spaces;
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes || !Nodes->getNumOperands())
    return Spaces;
  const MDNode *Set = Nodes->getOperand(0);
  for (unsigned I = 0; I != Set->getNumOperands(); ++I) {
    std::optional<uint32_t> Space = getIntOperand(Set, I);
    assert(Space && "Invalid value for named addrspace");
    Spaces.insert(*Space);
  }
  return Spaces;
}

namespace {

template <typename Key> class BufferClassifier {
public:
  BufferClassifier(ModuleUpdaterHelper &Updater, ReadOnlySets<Key> &Sets,
                   function_ref<std::optional<Key>(GlobalVariable *)> GetKey)
      : Updater(Updater), M(*Updater.getModule()), Sets(Sets), GetKey(GetKey) {}
  void run();

private:
  GlobalVariable *getBuffer(const Value *Pointer) const {
    return Pointer && ZGPUNamedPointer::IsNamedPointer(Pointer)
               ? BufferOfSpace.lookup(Pointer->getType()->getPointerAddressSpace())
               : nullptr;
  }
  void collectAccesses();
  void markCoherentReadWriteBuffers();

  ModuleUpdaterHelper &Updater;
  Module &M;
  ReadOnlySets<Key> &Sets;
  function_ref<std::optional<Key>(GlobalVariable *)> GetKey;
  MapVector<GlobalVariable *, uint32_t> Buffers; ///< with their address spaces
  DenseMap<uint32_t, GlobalVariable *> BufferOfSpace;
  SmallSetVector<GlobalVariable *, 16> Written;
  SmallPtrSet<GlobalVariable *, 16> Read, CoherentAtomics;
  bool HasVariablePointers = false;
  bool WritesAddresses = false; ///< that the shader computes
};

} // namespace

template <typename Key> void BufferClassifier<Key>::collectAccesses() {
  constexpr uint64_t IsCoherent = 1 << 18;
  bool WritesAny = false;
  for (Function &F : M)
    for (Instruction &I : instructions(F)) {
      HasVariablePointers |= getIntrinsicID(&I) == Intrinsic::zgpu_vkptr_get_ssbo_offset;
      BufferAccess Access = getBufferAccess(I, Updater.isVulkan());
      if (Access.Kind == Access::None)
        continue;
      GlobalVariable *Buffer = getBuffer(Access.Pointer);
      WritesAddresses |=
          Updater.isVulkan() && Access.Kind != Access::Read && Access.Pointer &&
          Access.Pointer->getType()->getPointerAddressSpace() == AddressSpace::Global;
      WritesAny |= Access.Kind != Access::Read && (Buffer || !Access.Pointer);
      if (!Buffer)
        continue;
      if (Access.Kind != Access::Write || isa<LoadInst>(I)) // a load that counts as a write is both
        Read.insert(Buffer);
      if (Access.Kind != Access::Read)
        Written.insert(Buffer);
      if (auto *Call = dyn_cast<CallInst>(&I); Call && isOutOfBoundsAtomic(getIntrinsicID(Call))) {
        auto *Flags = dyn_cast<ConstantInt>(Call->getArgOperand(Call->arg_size() - 1));
        if (Flags && (Flags->getZExtValue() & IsCoherent))
          CoherentAtomics.insert(Buffer);
      }
    }
  // Such a pointer can lead into any buffer.
  if (HasVariablePointers && WritesAny)
    for (auto [Buffer, Space] : Buffers)
      Written.insert(Buffer);
}

template <typename Key> void BufferClassifier<Key>::markCoherentReadWriteBuffers() {
  DenseSet<uint32_t> Coherent = readAddressSpaces(M, ModuleName::GlslAddrspaceCoherentSet);
  if (HasVariablePointers && !Coherent.empty()) {
    M.getOrInsertNamedMetadata(ModuleName::HasCoherentBuffer);
    return;
  }
  SmallVector<Metadata *, 8> ReadAndWritten;
  for (GlobalVariable *Buffer : Written)
    if (Read.contains(Buffer) &&
        (Coherent.contains(Buffers.lookup(Buffer)) || CoherentAtomics.contains(Buffer)))
      ReadAndWritten.push_back(ConstantAsMetadata::get(Buffer));
  if (!ReadAndWritten.empty())
    M.getOrInsertNamedMetadata(ModuleName::GlslAddrspaceCoherentReadwriteGvSet)
        ->addOperand(MDNode::get(M.getContext(), ReadAndWritten));
}

template <typename Key> void BufferClassifier<Key>::run() {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsBuffer);
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!List || !Bases)
    return;
  for (const MDNode *Node : List->operands())
    if (auto *Buffer = getListedVariable(Node))
      Buffers.insert({Buffer, 0});
  for (unsigned I = 0, E = Bases->getNumOperands(); I != E; ++I) {
    const MDNode *Node = Bases->getOperand(I);
    auto *Global = getListedVariable(Node);
    if (auto Found = Buffers.find(Global); Found != Buffers.end())
      BufferOfSpace[Found->second = getNamedAddressSpace(I)] = Global;
  }

  collectAccesses();
  for (GlobalVariable *Buffer : Written)
    if (std::optional<Key> K = GetKey(Buffer)) {
      Sets.written.insert(*K);
      Sets.readOnly.erase(*K);
    }

  DenseSet<uint32_t> Aliases = readAddressSpaces(M, ModuleName::GlslAddrspaceAliasSet);
  DenseSet<uint32_t> Volatile = readAddressSpaces(M, ModuleName::GlslAddrspaceCoherentVolatileSet);
  // Volatile buffers of one type may be the same memory.
  SmallPtrSet<Type *, 8> WrittenTypes;
  for (GlobalVariable *Buffer : Written)
    if (Volatile.contains(Buffers.lookup(Buffer)))
      WrittenTypes.insert(Buffer->getValueType());

  SmallVector<Key, 8> ReadAliases;
  for (auto [Buffer, Space] : Buffers) {
    std::optional<Key> K = GetKey(Buffer);
    assert(K && "Fail to find ssbo GV.");
    if (!K || Sets.written.count(*K) ||
        (Volatile.contains(Space) && WrittenTypes.contains(Buffer->getValueType())))
      continue;
    Sets.readOnly.insert(*K);
    if (Aliases.contains(Space))
      ReadAliases.push_back(*K);
  }
  // What may be the same memory is read-only all together or not at all.
  if (ReadAliases.size() != Aliases.size() || WritesAddresses)
    for (const Key &K : ReadAliases)
      Sets.readOnly.erase(K);
  if (Updater.isVulkan())
    markCoherentReadWriteBuffers();
}

void classifyReadOnlyBuffers(ModuleUpdaterHelper &Updater, ReadOnlySets<std::string> &Sets) {
  BufferClassifier<std::string>(Updater, Sets, [](GlobalVariable *Buffer) {
    return std::optional(Buffer->getName().str());
  }).run();
}

void classifyReadOnlyBuffersByBinding(ModuleUpdaterHelper &Updater, ReadOnlySets<uint64_t> &Sets,
                                      const BindingKeys &Keys) {
  auto GetKey = [&](GlobalVariable *Buffer) {
    auto Found = Keys.find(Buffer);
    return Found == Keys.end() ? std::nullopt : std::optional(Found->second);
  };
  BufferClassifier<uint64_t>(Updater, Sets, GetKey).run();
}

//===----------------------------------------------------------------------===//
// Images
//===----------------------------------------------------------------------===//

BufferUse getImageUse(const GlobalVariable &Image) {
  BufferUse Use;
  SmallSetVector<const Value *, 8> Addresses;
  Addresses.insert(&Image);
  for (unsigned N = 0; N != Addresses.size(); ++N)
    for (const User *U : Addresses[N]->users())
      switch (getIntrinsicID(U)) {
      case Intrinsic::zgpu_image_load:
        Use.IsRead = true;
        break;
      case Intrinsic::zgpu_image_store:
        Use.IsWritten = true;
        break;
      case Intrinsic::zgpu_image_query:
        break;
      default:
        if (!isa<GEPOperator>(U) && !isa<BitCastOperator>(U))
          return {true, true};
        Addresses.insert(U);
      }
  return Use;
}

void classifyReadOnlyImages(const Module &M, ReadOnlySets<uint64_t> &Sets,
                            const BindingKeys &Keys) {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsConst);
  if (!List || !M.getNamedMetadata(ModuleName::NamedAddrspaceBases))
    return;
  SmallSetVector<GlobalVariable *, 16> Images;
  for (const MDNode *Node : List->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (Info.Var && Info.Category == LGT_TEXTURE)
      Images.insert(Info.Var);
  }
  SmallPtrSet<const GlobalVariable *, 8> Aliases;
  if (const NamedMDNode *Nodes = M.getNamedMetadata(ModuleName::GlslImageAliasSet);
      Nodes && Nodes->getNumOperands())
    for (const MDOperand &Operand : Nodes->getOperand(0)->operands()) {
      auto *Image = mdconst::dyn_extract_or_null<GlobalVariable>(Operand);
      assert((Image || !Operand) && "Invalid value for image GV."); // unused ones are gone
      Aliases.insert(Image);
    }

  for (GlobalVariable *Image : Images)
    if (auto Key = Keys.find(Image); Key != Keys.end() && getImageUse(*Image).IsWritten) {
      Sets.written.insert(Key->second);
      Sets.readOnly.erase(Key->second);
    }
  SmallVector<uint64_t, 8> ReadAliases;
  for (GlobalVariable *Image : Images) {
    auto Key = Keys.find(Image);
    assert(Key != Keys.end() && "Fail to find image GV\n");
    if (Key == Keys.end() || Sets.written.count(Key->second))
      continue;
    Sets.readOnly.insert(Key->second);
    if (Aliases.contains(Image))
      ReadAliases.push_back(Key->second);
  }
  if (ReadAliases.size() != Aliases.size())
    for (uint64_t Key : ReadAliases)
      Sets.readOnly.erase(Key);
}

} // namespace zcc

//===- Lowering.h - The routines that lower intrinsics --------------------===//
//
// ZGPUSelectIntrinsic finds the routine of a call in Lowering.def. A routine emits
// machine code at the selector's insertion point, writes the registers of the result
// and returns whether it could select the call. Each file has one family.
//
// Saturate: the result is clamped to [0, 1]. Converted: it is written in the other
// floating precision.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_INTRINSICS_LOWERING_H
#define ZGPU_BACKEND_SELECTION_INTRINSICS_LOWERING_H

#include "llvm/ADT/StringRef.h"
#include "llvm/CodeGen/Register.h"

namespace llvm {
class CallInst;
class Instruction;
class MachineInstr;
class TargetRegisterClass;
class Value;
} // namespace llvm

namespace zgpu {

class InstrBuilder;
class ZGPUFastISel;
struct KernelArgConstInfo;
enum class MemoryScope : unsigned;

// ---- Shared helpers (Helpers.cpp) ----

/// Can the instruction clamp its own result, or write it in the other precision?
bool canFoldResultModifier(const llvm::Instruction &I);
/// The word that describes the access to a texture or a buffer; 0 for other instructions.
unsigned getIntrinsicDescriptorWord(const llvm::Instruction &I);
/// An argument that must be a number.
uint64_t getNumber(const llvm::CallInst &Call, unsigned Argument);
/// The registers of V, as an instruction reads several at once: general ones, one behind the other.
llvm::Register getValueGroup(ZGPUFastISel &S, const llvm::Value *V);
bool ZGPUHandleClamp(ZGPUFastISel &S, const llvm::CallInst &Call);
/// Dst = the high word of A * B, both unsigned and in general registers.
void ZGPUEmitUnsignedMulHi(ZGPUFastISel &S, llvm::Register Dst, llvm::Register A, llvm::Register B,
                           uint64_t Mods);
/// Dst = 1 when the compare of two full registers holds, else 0. Dst may be a half register, which
/// compares can't write on all chips. B may be an immediate.
void emitTruth(ZGPUFastISel &S, llvm::Register Dst, llvm::Register A, const llvm::MachineOperand &B,
               unsigned Condition);

// ---- Which argument of the kernel a value comes from (KernelArguments.cpp) ----

/// The argument that is stored into the stack object from which I loads, null when there is none.
const llvm::Argument *findArgumentStoredToAlloca(const llvm::Instruction &I);
/// The argument behind V. It must be one, also after casts and a detour over the stack.
const llvm::Argument *findImageIdArgument(const llvm::Value *V);

// ---- Groups of registers (RegisterGroups.cpp) ----

bool ZGPUHandleCombine(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleCreateMap(ZGPUFastISel &S, const llvm::CallInst &Call);
/// The first register of the vector: Suggested, when that is given and the vector has none yet.
llvm::Register ZGPUAssignCreateMapRegs(ZGPUFastISel &S, const llvm::CallInst &Call,
                                       const llvm::TargetRegisterClass *RC,
                                       llvm::Register Suggested);
/// The call's register when it is one of several loads in a row that make up a vector, else 0.
llvm::Register ZGPUAssignLoadComponentRegs(ZGPUFastISel &S, const llvm::CallInst &Call,
                                           const llvm::TargetRegisterClass *RC);
bool ZGPUHandleConcat(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Globals and temporary values in registers (NamedRegisters.cpp) ----

bool ZGPUHandleAllocTempRegs(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleReadTempRegs(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleWriteTempRegs(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGetKekReg(ZGPUFastISel &S, const llvm::CallInst &Call, llvm::StringRef Name);
bool ZGPUHandleGetPrintfBufferReg(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGetUcheTrapBaseReg(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGlobalGetReg(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGlobalSetReg(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGlobalLastRegUse(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGlobalLastRegVUse(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleInternalAllocLM(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Products and sums of products (MultiplyAdd.cpp) ----

bool ZGPUHandleDP4Acc(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleDPMad(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate, bool Converted);
bool ZGPUHandleFract(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandleMad(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate, bool Converted);
bool ZGPUHandleMulHi(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleMulSHi(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSad(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Interpolation and derivatives (Interpolation.cpp) ----

bool ZGPUHandleDerivative(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandleInterp(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleInterpolate(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Selects and other short operations (Selects.cpp) ----

bool ZGPUHandleVStoreHalf(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleBFI(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSelect(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLastUse(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleNopWithSync(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Texture samples (Samples.cpp) ----

bool ZGPUHandleSample(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Questions about textures (TextureQueries.cpp) ----

bool SelectGetInfo(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleRGetPos(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleTextureQuery(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Interpolation at an offset, bases of resources (PulledInterpolation.cpp) ----

bool ZGPUHandleCalcOffsetBaryCoords(ZGPUFastISel &S, const llvm::CallInst &Call);
/// The result is the varying at the barycentric coordinates I and J, from its values at the
/// corners.
void emitFromCorners(ZGPUFastISel &S, const llvm::CallInst &Call, const llvm::Value *Location,
                     llvm::Register I, llvm::Register J);
bool ZGPUHandleEvalPulled(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGetResBase(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSetupBaryDerivatives(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Two samples in one (PackedSamples.cpp) ----

bool ZGPUHandlePackedSample(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Constant buffers (ConstantLoads.cpp) ----

bool ZGPUHandleLdc(ZGPUFastISel &S, const llvm::CallInst &Call);
/// A load of data that was moved into constant registers (PromotedConstantLoads.cpp). False: this
/// one has to go to memory.
bool ZGPUHandlePromotedLdc(ZGPUFastISel &S, const llvm::CallInst &Call);
/// The constant registers that V already has: a promoted load of a known row, or a component of
/// one. 0 for other values.
llvm::Register getPromotedLdcReg(ZGPUFastISel &S, const llvm::Value &V);
/// Reads the components of Call that somebody wants from constant registers. First is a stable
/// number, and a0 is added to it. Where InRange is given and 0, the result is 0.
void emitIndexedConstReads(ZGPUFastISel &S, const llvm::CallInst &Call, uint32_t First, int Offset,
                           llvm::Register InRange);
/// Reg + Number, in a new full register.
llvm::Register emitAddNumber(ZGPUFastISel &S, llvm::Register Reg, uint32_t Number);

// ---- Preloads of constant buffers (ConstantPreloads.cpp) ----

/// Where the argument that the call's "arg_id" names lies in constant registers.
KernelArgConstInfo getFilledArgument(ZGPUFastISel &S, const llvm::CallInst &Call);
/// Says that a preload writes Argument. Which rows, only run time may know.
void addArgumentResults(InstrBuilder &MIB, const KernelArgConstInfo &Argument);
/// a1 = the constant component Base + 4 * Row: where a preload begins to write.
void setPreloadDestination(ZGPUFastISel &S, uint32_t Base, const llvm::Value *Row);
bool ZGPUHandleLdck(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Preloads of other memory, shared constants (MemoryPreloads.cpp) ----

bool ZGPUHandleLdgk(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLdibk(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLoadReadOnlyMemory(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleStsc(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Global memory by component (GlobalComponents.cpp) ----

bool ZGPUHandleLdga(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleStga(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Address arithmetic, overflow (AddressArithmetic.cpp) ----

bool ZGPUHandleAddressCalc(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleUAddWithOverflow(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandleUSubWithOverflow(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);

// ---- Work items (WorkItems.cpp) ----

bool ZGPUHandleWorkItemIntrinsic(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGlobalAtomicWaveConstant(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSPLockPointer(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Broadcasts in a subgroup (SubgroupBroadcasts.cpp) ----

bool ZGPUHandleBroadcastActive(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSubgroupBroadcastFirst(ZGPUFastISel &S, const llvm::CallInst &Call, bool IsFloat);
bool ZGPUHandleSubgroupBroadcast(ZGPUFastISel &S, const llvm::CallInst &Call, bool IsFloat);
bool ZGPUHandleSubgroupCopy(ZGPUFastISel &S, const llvm::CallInst &Call, bool IsFloat);
bool ZGPUHandleSubgroupQuad(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Reductions, scans and shuffles in a subgroup (SubgroupArithmetic.cpp) ----

bool ZGPUHandleShuffle(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSubgroupArith(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSubgroupActiveMask(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Varyings in local memory, fibers and waves (FiberQueries.cpp) ----

bool ZGPUHandleF2Hpd(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGetFiberId(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGetGprBase(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGetWid(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleGlVkLdlv(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLdlv(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleSubgroupSync(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Fences around ordered loads, stores and atomics (AccessFences.cpp) ----

/// Who must see an atomic or a fence in its order. LLVM's own are for the whole GPU.
MemoryScope getVisibleScope(const llvm::Instruction &I);
void emitAtomicLoadLeadingFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering, unsigned Scope);
void emitAtomicLoadAcquireFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering, unsigned Scope,
                                bool InvalidatesCache);
void emitAtomicStoreLeadingFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering,
                                 unsigned Scope);
void emitAtomicStoreTrailingFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering,
                                  unsigned Scope);
void emitPreAtomicFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering, unsigned Scope);
void emitPostAtomicFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering, unsigned Scope);

// ---- Fences (Fences.cpp) ----

/// The kinds of memory that fences and barriers name.
enum FenceFlag : unsigned { LocalFence = 1, GlobalFence = 2, ImageFence = 4 };
/// Does nothing, but accesses stay on their side of it: a wave sees them in the program's order.
void emitOrder(ZGPUFastISel &S);
bool emitWorkItemFence(ZGPUFastISel &S, unsigned Flags, unsigned Scope, unsigned Ordering,
                       bool WithCache);
/// One fence; two when Split is set and Flags name local and global memory.
void emitFence(ZGPUFastISel &S, bool NeedSync, unsigned ID, unsigned Opcode, bool Split,
               unsigned Flags);
/// Must a global fence also wait? Passes mark the instructions for which it must.
bool needsSyncForGlobalFence(const llvm::Instruction &I);
/// What an atomic says about other accesses to the kinds of memory in MemoryTypes: those before it
/// are done (release), those behind it haven't begun (acquire).
void emitReleaseSemanticsSync(ZGPUFastISel &S, unsigned Ordering, unsigned MemoryTypes,
                              unsigned Scope, bool NeedSync);
void emitAcquireSemanticsSync(ZGPUFastISel &S, unsigned Ordering, unsigned MemoryTypes,
                              unsigned Scope);
/// The same for the atomics on buffers, which have all of it in one word.
void emitAtomicSemanticsSync(ZGPUFastISel &S, uint32_t Semantics, const llvm::CallInst &Call,
                             bool Before);
bool ZGPUHandleAtomicWorkItemFence(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleDataCacheClean(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandlePostAtomicRMWSync(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandlePreAtomicRMWSync(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Barriers (Barriers.cpp) ----

bool ZGPUHandleSyncIntrinsic(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Atomics on pointers (Atomics.cpp) ----

bool ZGPUHandleAtomicIntrinsic(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Atomics on buffers and images (BufferAtomics.cpp) ----

bool ZGPUHandleAtomicOpUAV(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Exclusive accesses (ExclusiveAccesses.cpp) ----

bool ZGPUHandleLdx(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleStx(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLdthr(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleStthr(ZGPUFastISel &S, const llvm::CallInst &Call);
/// Some chips need one behind exclusive and write-through stores, and behind prefetches.
void emitStoreExclusiveWorkaroundFence(ZGPUFastISel &S);

// ---- Local memory by word, copies to and from it (LocalMemory.cpp) ----

/// A copy between global and local memory.
bool ZGPUHandleGlobalLocalCopy(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLoadLocalWord(ZGPUFastISel &S, const llvm::CallInst &Call, unsigned ID);
bool ZGPUHandleLoadComponent(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleStoreLocalWord(ZGPUFastISel &S, const llvm::CallInst &Call, unsigned ID);

// ---- Buffers and images (Buffers.cpp) ----

bool ZGPUHandleLoadUAV(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleStoreUAV(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleUAVResInfo(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Image processing (ImageProcessing.cpp) ----

bool ZGPUHandleTextureImg(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Blocks of images (ImageBlocks.cpp) ----

/// The byte at which the constants begin that a wave keeps for an argument of the kernel.
unsigned getSubgroupConstantStart(ZGPUFastISel &S, const llvm::Value *Destination);
bool ZGPUHandleLdibBlockConst(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLdibBlockGPR(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLdibBlockLM(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleLdlBlock(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleStibBlock(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Matrices (Matrices.cpp) ----

bool ZGPUHandleWMM(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Convolutions (Convolutions.cpp) ----

bool ZGPUHandleAcclUtility(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleConv(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleRBI(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Arithmetic with one instruction (Arithmetic.cpp) ----

bool ZGPUHandleALUIntrinsic(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate,
                            bool Converted);
bool ZGPUHandleScale(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Conversions and rounding (Conversions.cpp) ----

bool ZGPUHandleConversion(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandlePiReduce(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandleRoundAZ(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleRoundNE(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Bits (Bits.cpp) ----

bool ZGPUHandleByteSwap(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandleCountZeros(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandlePopCount(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandleShiftMaskMerge(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleDX11Intrinsic(ZGPUFastISel &S, const llvm::CallInst &Call, unsigned ID,
                             bool Saturate);
bool ZGPUHandleComposeI64(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleExtract(ZGPUFastISel &S, const llvm::CallInst &Call, bool High);
bool ZGPUHandleShb(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Forms that LLVM's own optimisers prefer (StockForms.cpp) ----

bool ZGPUHandleBitReverse(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleCopySign(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleFunnelShift(ZGPUFastISel &S, const llvm::CallInst &Call, bool Left);
bool ZGPUHandleSAddWithOverflow(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleUMulWithOverflow(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Branches by votes, the preamble (WaveBranches.cpp) ----

bool ZGPUHandleBranchIntrinsic(ZGPUFastISel &S, const llvm::CallInst &Call);
/// Is V the call of getone whose answer only the end of its own block wants?
bool isGetOneOfBranch(const llvm::Value &V);
bool ZGPUHandleGetOne(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleFakePreamble(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandlePreamble(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Ray traversal (RayUnits.cpp) ----

bool ZGPUHandleLdRayStk(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleRTU(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleTTU(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleTTUBegin(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleTTUEnd(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleTTUInit(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Cycles, prefetches, random seeds (OutsideValues.cpp) ----

bool ZGPUHandlePrefetch(ZGPUFastISel &S, const llvm::CallInst &Call, bool Saturate);
bool ZGPUHandleGetCycle(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleProfileBufferBase(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleTensorHeight(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleRandSeed(ZGPUFastISel &S, const llvm::CallInst &Call);

// ---- Pipes (Pipes.cpp) ----

bool ZGPUHandleGetPipeInfo(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandlePipeCommit(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandlePipeReserve(ZGPUFastISel &S, const llvm::CallInst &Call);

} // namespace zgpu

#endif

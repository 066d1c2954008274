//===- ShaderTables.cpp - Records of shaders, and structures ---------------===//
//
// A shader table has a record for each shader: 32 bytes that say which one it is, and then what the
// application has written there for it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayStages.h"
#include "Optimizer/Support/CallBuilder.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/Memory/Lowerings.h"
#include "RayPipeline/RayPipeline.h"
#include "Request/CompileData.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

// Replaces named calls in one module with arithmetic and loads built on the addresses, strides and
// sizes that RayMemory supplies. To read a record, the index is multiplied by the table's stride
// and added to its base; loadFromShaderRecord then steps over the 32 bytes that identify the
// shader and loads the value. For pipelines that isUntrustedPipeline reports, the index is also
// compared with the table's size and the offset with the record's, and what lies outside gives
// record 0 or a zero value. Structure handles and heap bases are turned into pairs of words and
// driver registers in the same manner, independently of the tables.
void lowerShaderTableQueries(RayMemory &Memory) {
  struct Query {
    const char *Base, *Stride;
    RayConstant Table;
  };
  static constexpr Query Queries[] = {
      {"get.rt.stbl.baseaddr.hit", "get.rt.hit.stbl.stride", RayConstant::HitTable},
      {"get.rt.stbl.baseaddr.miss", "get.rt.miss.stbl.stride", RayConstant::MissTable}};
  for (const Query &Q : Queries) {
    // The calls want an integer, so the address from the table's first two registers is converted
    // to whatever type the call has.
    replaceCalls(Memory.M, std::string("llvm.zgpu.") + Q.Base, [&](CallInst &Call, auto &Builder) {
      return Builder.CreatePtrToInt(Memory.getAddress(Builder, Q.Table, 0, "shader.table"),
                                    Call.getType());
    });
    replaceCalls(Memory.M, std::string("llvm.zgpu.") + Q.Stride, [&](CallInst &, auto &Builder) {
      return Memory.getTableStride(Builder, Q.Table);
    });
  }
}

/// A record of a table that repeats one ends where the table does.
static Value *getRecordBytes(RayMemory &Memory, RayConstant Table, IRBuilder<> &Builder) {
  // The ray generation table has a single record, so the size of the table, in register 2, is the
  // size of the record.
  if (Table == RayConstant::RaygenTable)
    return Memory.getNumber(Builder, Table, 2, "shader.table.size");
  Value *Stride = Memory.getTableStride(Builder, Table);
  // A stride of 64 gives 64 bytes; a stride of 0 in a table of 96 bytes gives 96, because every
  // index then leads to the same record.
  return Builder.CreateSelect(Builder.CreateIsNull(Stride), Memory.getTableSize(Builder, Table),
                              Stride);
}

void lowerRecordLimits(RayMemory &Memory) {
  static constexpr std::pair<const char *, RayConstant> Limits[] = {
      {"limitHitRecord", RayConstant::HitTable},
      {"limitMissRecord", RayConstant::MissTable},
      {"limitCallableRecord", RayConstant::CallableTable}};
  // T copies Table because a lambda can't capture a structured binding before C++20.
  for (auto [Name, Table] : Limits)
    replaceCalls(Memory.M, Name, [&, T = Table](CallInst &Call, IRBuilder<> &Builder) -> Value * {
      Value *Index = Call.getArgOperand(0);
      // Without the check the call simply becomes its own argument, so no code is left of it.
      if (!isUntrustedPipeline(Memory.Data))
        return Index;
      auto Widen = [&](Value *V) { return Builder.CreateZExt(V, Builder.getInt64Ty()); };
      // Both factors are widened first: a product of two 32-bit numbers fits in 64 bits, so a
      // large index can't wrap round to a small offset and pass. With a stride of 64 and a table
      // of 256 bytes, index 3 starts at 192 and stays, while index 4 starts at 256 and becomes 0.
      Value *Place = Builder.CreateMul(Widen(Index), Widen(Memory.getTableStride(Builder, T)));
      Value *IsThere = Builder.CreateICmpULT(Place, Widen(Memory.getTableSize(Builder, T)));
      return Builder.CreateSelect(IsThere, Index, Builder.getInt32(0));
    });
  for (auto [Name, Table] : {std::pair(HitRecordBytes, RayConstant::HitTable),
                             std::pair(MissRecordBytes, RayConstant::MissTable)})
    replaceCalls(Memory.M, Name, [&, T = Table](CallInst &, IRBuilder<> &Builder) {
      return getRecordBytes(Memory, T, Builder);
    });
}

Value *loadFromShaderRecord(IRBuilderBase &Builder, Value *Record, Value *RecordBytes,
                            Value *Offset, Type *Ty) {
  // The application's data begins behind the identifier, and Offset counts from there. RecordBytes
  // counts the identifier too, and is null when no check is wanted.
  constexpr uint32_t IdentifierBytes = 32;
  Value *IsInside = nullptr, *Place = nullptr;
  if (RecordBytes) {
    const DataLayout &DL = Builder.GetInsertBlock()->getModule()->getDataLayout();
    // Rest is the number of offsets at which all of Ty still fits. For 4 bytes from a record of 64
    // it is 64 - 35 = 29, so offset 28 is the last one and ends exactly at byte 64.
    Value *Rest = Builder.CreateSub(
        RecordBytes, Builder.getInt32(IdentifierBytes + DL.getTypeStoreSize(Ty) - 1));
    // The signed comparison is for records that are too short: 32 bytes give a Rest of -3, which
    // the unsigned comparison alone would take for a huge limit.
    IsInside = Builder.CreateAnd(Builder.CreateICmpSGT(Rest, Builder.getInt32(0)),
                                 Builder.CreateICmpULT(Offset, Rest));
    // The load isn't behind a branch and runs in either case, so an offset outside is redirected
    // to the start of the record. What it reads there is replaced with zero at the end.
    Place =
        Builder.CreateSelect(IsInside, Builder.CreateAdd(Offset, Builder.getInt32(IdentifierBytes)),
                             Builder.getInt32(0));
  } else {
    Record = Builder.CreateConstGEP1_32(Builder.getInt8Ty(), Record, IdentifierBytes);
    Place = Offset;
  }
  Value *At = Builder.CreatePointerCast(Builder.CreateGEP(Builder.getInt8Ty(), Record, Place),
                                        Ty->getPointerTo(AddressSpace::Global));
  // Only four bytes of alignment are claimed, even for wider types: a 64-bit value at offset 4
  // lies at byte 36 of the record, which is no multiple of 8.
  LoadInst *Load = Builder.CreateAlignedLoad(Ty, At, Align(4));
  Load->setMetadata(
      ModuleName::ReadOnlyGlobalUniformLoad,
      MDNode::get(Builder.getContext(), ConstantAsMetadata::get(Builder.getInt32(0))));
  return IsInside ? Builder.CreateSelect(IsInside, Load, Constant::getNullValue(Ty)) : Load;
}

// The three stages of a hit group read the same record, hence one table for them. Stages that
// aren't listed have no table and mustn't get here.
static RayConstant getTableOfStage(uint32_t Stage) {
  switch (Stage) {
  case RayStage::RayGeneration:
    return RayConstant::RaygenTable;
  case RayStage::Miss:
    return RayConstant::MissTable;
  case RayStage::Callable:
    return RayConstant::CallableTable;
  case RayStage::Intersection:
  case RayStage::ClosestHit:
  case RayStage::AnyHit:
    return RayConstant::HitTable;
  }
  llvm_unreachable("unsupported shader");
}

void lowerShaderRecordLoads(RayMemory &Memory, function_ref<Value *(IRBuilder<> &)> GetIndex) {
  replaceTypedCalls(Memory.M, "LoadSRB", [&](CallInst &Call, IRBuilder<> &Builder) {
    // The stage must be a constant in the call, since it selects the table while the shader is
    // compiled.
    const uint32_t Stage = cast<ConstantInt>(Call.getArgOperand(1))->getZExtValue();
    const RayConstant Table = getTableOfStage(Stage);
    Value *Record = Memory.getAddress(Builder, Table, 0, "stbl.base");
    if (Stage != RayStage::RayGeneration) { // its table has one record
      // GetIndex may be null only if all loads in the module belong to ray generation. It is
      // called anew for each other load, with the builder at that load.
      assert(GetIndex && "unsupported SRB load with no table index");
      // A 24-bit multiplication: index and stride must each fit in 24 bits.
      Value *Place = createCall(Builder, Intrinsic::zgpu_umul24, {Builder.getInt32Ty()},
                                {GetIndex(Builder), Memory.getTableStride(Builder, Table)});
      Record = Builder.CreateGEP(Builder.getInt8Ty(), Record, Place, "stbl.disp");
    }
    Value *Bytes =
        isUntrustedPipeline(Memory.Data) ? getRecordBytes(Memory, Table, Builder) : nullptr;
    return loadFromShaderRecord(Builder, Record, Bytes, Call.getArgOperand(0), Call.getType());
  });
}

void lowerStructureHandles(RayMemory &Memory) {
  // A handle is a descriptor, 0 in the third word, or an address.
  replaceCalls(Memory.M, "getAccelStructPtr", [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    Value *Handle = Call.getArgOperand(0), *Words[3];
    for (unsigned I = 0; I != 3; ++I)
      Words[I] = getVectorElement(Builder, Handle, I);
    Type *Pair = Call.getType();
    auto Join = [&](Value *Low, Value *High) {
      Value *V = Builder.CreateInsertElement(UndefValue::get(Pair), Low, uint64_t(0));
      return Builder.CreateInsertElement(V, High, 1);
    };
    // A place in a set is known when the shader is compiled.
    auto GetDescriptor = [&]() -> Value * {
      if (Memory.Data.UseIndirectASharp)
        return createCall(Builder, Intrinsic::zgpu_get_resbase, {},
                          {Builder.getInt32(1), Words[0], Words[1]});
      // The words change places, and the top bit is set in the high one: a handle of 5, 16, 0
      // gives 16 as the low word and 0x80000005 as the high word.
      return Join(Words[1], Builder.CreateOr(Words[0], 0x80000000u));
    };
    // A constant third word settles the kind of handle now, so only one of the two forms is built
    // and no select is needed.
    if (auto *Kind = dyn_cast<ConstantInt>(Words[2]))
      return Kind->isZero() ? GetDescriptor() : Join(Words[0], Words[1]);
    // The descriptor of a handle that is one or the other isn't read unless it is there.
    Value *IsDescriptor = Builder.CreateIsNull(Words[2]);
    return Builder.CreateSelect(IsDescriptor, GetDescriptor(), Join(Words[0], Words[1]));
  });
}

void lowerHeapBases(RayMemory &Memory) {
  replaceCalls(Memory.M, "getRPConstant", [&](CallInst &Call, IRBuilder<> &Builder) {
    // The register number must be a constant, too, because it picks one of the driver's registers
    // and not a place in memory.
    auto *Register = cast<ConstantInt>(Call.getArgOperand(1));
    return Memory.getNumber(Builder, RayConstant::BindlessBase, Register->getZExtValue());
  });
}

} // namespace zcc

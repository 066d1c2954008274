/*
 * Checks the table of intrinsics from three sides: names are looked up to give IDs, IDs and types
 * are turned into declarations, and attributes that a declaration has lost are put back. The
 * lookup test needs no module, while the other two make an empty one in a context of their own.
 * Expected IDs and texts stand in tables, and one loop applies the same checks to each row.
 */
#include "Foundation/Intrinsics.h"
#include "Foundation/Recovery.h"
#include "llvm/IR/Module.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu {

TEST(Intrinsics, NamesDenoteThem) {
  // ID 0 means that the name denotes no intrinsic. An overloaded name needs the dot after its
  // base, though nothing has to follow it: "llvm.zgpu.floor." is found and "llvm.zgpu.floor"
  // isn't. A name without overloads takes no suffix, so "llvm.zgpu.kill.i1" gives 0. Case matters,
  // and fcombine20 must not be taken for fcombine2 with something behind it.
  struct {
    const char *Name;
    unsigned ID;
  } Cases[] = {
      {"llvm.", 0},
      {"llvm", 0},
      {"llvm.zgpu", 0},
      {"llvm.zgpu.floor", 0}, // the type is missing
      {"llvm.zgpu.floors.f32", 0},
      {"llvm.zgpu.floor.", Intrinsic::zgpu_floor},
      {"llvm.zgpu.floor.f32", Intrinsic::zgpu_floor},
      {"llvm.zgpu.Floor.f32", 0},
      {"llvm.zgpu.fcombine2.f32", Intrinsic::zgpu_fcombine2},
      {"llvm.zgpu.fcombine20.f32", Intrinsic::zgpu_fcombine20},
      {"llvm.zgpu.Ldx.i32.p1i32.i32.i32", Intrinsic::zgpu_Ldx},
      {"llvm.zgpu.ldx.i32.p1i32.i32.i32", 0},
      {"llvm.zgpu.ldx.add.stx.i32", Intrinsic::zgpu_ldx_add_stx},
      {"llvm.zgpu.kill", Intrinsic::zgpu_kill},
      {"llvm.zgpu.kill.i1", 0},
      {"llvm.clz.i32", Intrinsic::clz},
      {"llvm.zgpu.clz.i32", Intrinsic::zgpu_clz},
      {"llvm.tessaly.barrier", Intrinsic::tessaly_barrier},
  };
  for (auto &Case : Cases)
    EXPECT_EQ(Case.ID, Intrinsic::lookupIntrinsicID(Case.Name)) << Case.Name;

  // Both bounds are markers and no intrinsics themselves, hence the + 1 and the !=. Lookup doesn't
  // check the suffix against the ID, so ".f32" will do for each overloaded one.
  for (unsigned ID = Intrinsic::before_first_gpu_intrinsic + 1;
       ID != Intrinsic::end_of_gpu_intrinsics; ++ID) {
    std::string Name = Intrinsic::getName(ID);
    if (Intrinsic::isOverloaded(ID))
      Name += ".f32";
    EXPECT_EQ(ID, Intrinsic::lookupIntrinsicID(Name)) << Name;
  }
}

TEST(Intrinsics, DeclarationsCarryTypesAndAttributes) {
  LLVMContext C;
  Module M("m", C);
  Type *F32 = Type::getFloatTy(C), *I32 = Type::getInt32Ty(C), *I1 = Type::getInt1Ty(C);
  Type *V2I32 = FixedVectorType::get(I32, 2), *V2I32Ptr = V2I32->getPointerTo(1);
  Type *V4I32 = FixedVectorType::get(I32, 4);
  struct {
    unsigned ID;
    // Holds just the overloaded types, in the order of the name's suffixes: {I1, V2I32Ptr, V2I32,
    // I32, I32} gives ".i1.p1v2i32.v2i32.i32.i32". Fixed types follow from the ID, so getone and
    // printf have an empty list.
    std::vector<Type *> Types;
    const char *Text;
  } Cases[] = {
      {Intrinsic::zgpu_mad,
       {F32},
       "float (float, float, float) llvm.zgpu.mad.f32 nounwind readnone"},
      {Intrinsic::zgpu_vec_Stx,
       {I1, V2I32Ptr, V2I32, I32, I32},
       "i1 (<2 x i32> addrspace(1)*, <2 x i32>, i32, i32) "
       "llvm.zgpu.vec.Stx.i1.p1v2i32.v2i32.i32.i32 nounwind"},
      {Intrinsic::zgpu_icreate_map3,
       {FixedVectorType::get(I32, 3), I32},
       "<3 x i32> (i32, i32, i32) llvm.zgpu.icreate.map3.v3i32.i32 nounwind readnone"},
      {Intrinsic::zgpu_get_pipe_info,
       {V2I32Ptr->getPointerTo(1)},
       "<4 x i32> (<2 x i32> addrspace(1)* addrspace(1)*) llvm.zgpu.get.pipe.info.p1ptr "
       "nounwind readonly"},
      {Intrinsic::zgpu_getone, {}, "i1 () llvm.zgpu.getone "},
      {Intrinsic::zgpu_printf, {}, "i32 (...) llvm.zgpu.printf nounwind"},
      {Intrinsic::zgpu_calc_offset_bary_coords,
       {},
       "{ float, float } (float, float, float, float, float, float, float, float, float, float, "
       "float, i1) llvm.zgpu.calc.offset.bary.coords nounwind readnone"},
      {Intrinsic::zgpu_create_handle_for_lib_i,
       {},
       "{}* (i32) llvm.zgpu.create.handle.for.lib.i "
       "nounwind"},
      {Intrinsic::fabs, {F32}, nullptr},
  };
  for (auto &Case : Cases) {
    Function *F = Intrinsic::getDeclaration(&M, Case.ID, Case.Types);
    // The second call must find the function that the first one made; a new function of the same
    // name would be renamed by the module.
    EXPECT_EQ(F, Intrinsic::getDeclaration(&M, Case.ID, Case.Types));
    EXPECT_EQ(Case.ID, getIntrinsicID(*F));
    if (!Case.Text)
      continue;
    std::string Text;
    raw_string_ostream(Text) << *F->getFunctionType() << ' ' << F->getName() << ' '
                             << F->getAttributes().getFnAttrs().getAsString();
    EXPECT_EQ(Case.Text, Text);
  }
  // The texts above contain function attributes but none of parameters, so this one is asked for
  // separately. The loop has already declared the function.
  EXPECT_TRUE(
      M.getFunction("llvm.zgpu.get.pipe.info.p1ptr")->hasParamAttribute(0, Attribute::NoCapture));

  // A mesh store keeps its first parameter from escaping, and that one is an integer here.
  Function *Store = Intrinsic::getDeclaration(&M, Intrinsic::zgpu_store_ms_payload_counters);
  EXPECT_FALSE(Store->hasParamAttribute(0, Attribute::NoCapture));

  // The list of types is empty though mad is overloaded, so reading the first type fails its
  // check. runProtected returns the text of that check.
  EXPECT_EQ("Index < Length && \"Invalid index!\"",
            runProtected([&] { Intrinsic::getDeclaration(&M, Intrinsic::zgpu_mad); }));
  // Takes the name for a function of type i32 (). With typed pointers, getOrInsertFunction then
  // returns a cast of it to the wanted type, which is no Function, and cast<> fails.
  M.getOrInsertFunction("llvm.zgpu.clz.v4i32", FunctionType::get(I32, false));
  EXPECT_EQ("isa<X>(Val) && \"cast<Ty>() argument of incompatible type!\"",
            runProtected([&] { Intrinsic::getDeclaration(&M, Intrinsic::zgpu_clz, {V4I32}); }));
}

TEST(Intrinsics, FilesMayHaveOtherAttributes) {
  LLVMContext Context;
  Module M("m", Context);
  Function *Group = Intrinsic::getDeclaration(&M, Intrinsic::opencl_get_group_id);
  // An AttributeList is a handle to a list kept by the context, so Right still has the old
  // attributes after the function has lost them.
  AttributeList Right = Group->getAttributes();
  Group->setAttributes({});
  restoreIntrinsicAttributes(M);
  EXPECT_EQ(Right, Group->getAttributes());
}

} // namespace zgpu

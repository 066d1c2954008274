/*
 * Parses small modules from text and checks the helpers that work on them: symbol records go from
 * metadata to a struct and back, a named address space leads to its variable, and the name of a
 * builtin gets the operand types of an instruction. In each test the context is declared before
 * the module, which refers to it and must be destroyed first. Checks that ought to fail run in
 * runProtected, which gives their text.
 */
#include "Foundation/BuiltinMangling.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/Recovery.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu {

// Returns null if the text has an error, after reporting the parser's message as a test failure.
static std::unique_ptr<Module> parse(const char *Text, LLVMContext &C) {
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(Text, Problem, C);
  EXPECT_TRUE(M) << Problem.getMessage().str();
  return M;
}

// Puts a record on one line, so that one comparison covers the fields listed here. Each element is
// followed by a comma, the last one too: 7 and 8 give "[7,8,]".
static std::string describe(const ZGPUSymbolInfo &S) {
  std::string Text;
  raw_string_ostream OS(Text);
  OS << (S.Var ? S.Var->getName() : "none") << ' ' << S.Category << ' ' << S.ElementCount << ' '
     << S.LocationWord << ' ' << S.IdWord << ' ' << S.Word5 << " [";
  for (uint32_t Element : S.Elements)
    OS << Element << ',';
  OS << "] " << S.FirstComponent << ' ' << S.Precision << ' ' << S.DescriptorSet << ' ' << S.Binding
     << ' ' << S.UsedComponents;
  return Text;
}

TEST(SymbolInfo, NodesBecomeRecords) {
  LLVMContext C;
  // The i64 of !0 has bits above the lower 32, so it shows that LocationWord keeps its full width.
  // In !1 the function is no variable and gives "none", the float in place of a count gives 0, and
  // undef gives no elements. !1 and !2 end early, and the fields they lack read as 0.
  auto M = parse(R"(
    @v = global float 0.0
    declare void @f()
    !all = !{!0, !1, !2}
    !0 = !{float* @v, i32 9, i32 2, i64 u0x40000040000000, i32 5, i32 6, <2 x i32> <i32 7, i32 8>, i32 9, i32 10, i32 11, i32 12, i32 13}
    !1 = !{void ()* @f, i32 1, float 1.0, i64 2, i32 3, i32 4, i32 undef, i32 5, i32 6}
    !2 = !{null, i32 1, i32 2, i64 3, i32 4, i32 5, <2 x i32> zeroinitializer, i32 6}
  )",
                 C);
  const char *Expected[] = {"v 9 2 18014399583223808 5 6 [7,8,] 9 10 11 12 13",
                            "none 1 0 2 3 4 [] 5 6 0 0 0", "none 1 2 3 4 5 [0,0,] 6 0 0 0 0"};
  NamedMDNode *List = M->getNamedMetadata("all");
  for (unsigned I = 0; I != 3; ++I) {
    ZGPUSymbolInfo Symbol, Again;
    ZGPUSymbolInfo::readFromMDNode(List->getOperand(I), Symbol);
    EXPECT_EQ(Expected[I], describe(Symbol));
    MDNode *Node = ZGPUSymbolInfo::writeToMDNode(C, Symbol);
    // Metadata nodes are uniqued in their context, so equal records must give the very same node.
    EXPECT_EQ(Node, ZGPUSymbolInfo::writeToMDNode(C, Symbol));
    ZGPUSymbolInfo::readFromMDNode(Node, Again);
    EXPECT_EQ(Expected[I], describe(Again));
  }

  MDNode *Old = List->getOperand(0), *New = List->getOperand(1);
  replaceInNamedLists(*M, Old, New);
  // Read through the NamedMDNode fetched earlier, so the list must have been changed in place.
  EXPECT_EQ(New, List->getOperand(0));

  // Ray payloads have no list of their own but go into that of the buffers.
  EXPECT_EQ("zgpu.symbols.buffer", ZGPUSymbolInfo::getListName(LGT_RAY_PAYLOAD));
  EXPECT_EQ("false && \"Unknown category type for global variable\"",
            runProtected([] { ZGPUSymbolInfo::getListName(LGT_UNKNOWN); }));
  ZGPUSymbolInfo Symbol;
  EXPECT_EQ("md && \"MDNode md is Null\"",
            runProtected([&] { ZGPUSymbolInfo::readFromMDNode(nullptr, Symbol); }));
}

TEST(NamedPointer, FindsItsVariable) {
  LLVMContext C;
  // The position in the list is the number of the named address space: entry 0 has no variable,
  // entry 1 has @v, and 2 lies past the end. Both 0 and 2 give null.
  auto M = parse("@v = global i32 0\n !zgpu.named_addrspace.bases = !{!0, !1}\n"
                 "!0 = !{null}\n !1 = !{i32* @v}",
                 C);
  NamedMDNode *Bases = M->getNamedMetadata("zgpu.named_addrspace.bases");
  auto Base = [&](unsigned Space, NamedMDNode *List) {
    return ZGPUNamedPointer::getAddrSpaceBase(Type::getInt8PtrTy(C, Space), List);
  };
  // An ordinary address space needs no list, so a null one does no harm here. For a named space a
  // null list fails the check at the end.
  EXPECT_EQ(nullptr, Base(AddressSpace::Global, nullptr));
  EXPECT_EQ(nullptr, Base(getNamedAddressSpace(0), Bases));
  EXPECT_EQ(M->getNamedGlobal("v"), Base(getNamedAddressSpace(1), Bases));
  EXPECT_EQ(nullptr, Base(getNamedAddressSpace(2), Bases));
  EXPECT_EQ("addrSpaceToSymbolMD && \"addrSpaceToSymbolMD is Null\"",
            runProtected([&] { Base(getNamedAddressSpace(1), nullptr); }));
}

TEST(BuiltinMangling, NamesCarryOperandTypes) {
  LLVMContext C;
  auto M = parse(R"(
    define void @f(i32 %i, float %f, half %h, i128 %w, <4 x i32> %v, i8 addrspace(1)* %p, [2 x i16] %a, i1 %b) {
      %r0 = sdiv i32 %i, %i
      %r1 = fdiv half %h, %h
      %r2 = icmp eq i8 addrspace(1)* %p, %p
      %r3 = sdiv <4 x i32> %v, %v
      %r4 = insertvalue [2 x i16] %a, i16 1, 0
      %r5 = sitofp i128 %w to float
      ret void
    })",
                 C);
  // One name for each instruction before the ret. S_ stands for a type already written, so the
  // second <4 x i32> after Dv4_i is just S_. An i128 adds nothing to the name. In the unsigned
  // table i becomes j, s becomes t and c becomes h, while the half stays Dh.
  const char *Signed[] = {"_Z3fooiii",     "_Z3fooDhDh",  "_Z3foo_AddrSpace_1cS_b",
                          "_Z3fooDv4_iS_", "_Z3fooA2_ss", "_Z3foo"};
  const char *Unsigned[] = {"_Z3foojji",     "_Z3fooDhDh",  "_Z3foo_AddrSpace_1hS_b",
                            "_Z3fooDv4_jS_", "_Z3fooA2_tt", "_Z3foo"};
  unsigned Case = 0;
  for (Instruction &I : M->getFunction("f")->getEntryBlock()) {
    // The ret has no entry in the tables, so the loop must stop before Case runs past their end.
    if (I.isTerminator())
      break;
    for (bool IsSigned : {true, false}) {
      std::string Name;
      raw_string_ostream OS(Name);
      mangleBuiltinName("foo", IsSigned, I, OS);
      EXPECT_EQ((IsSigned ? Signed : Unsigned)[Case], Name);
    }
    ++Case;
  }
}

} // namespace zgpu

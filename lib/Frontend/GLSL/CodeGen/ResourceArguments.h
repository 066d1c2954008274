//===- ResourceArguments.h - Functions of textures, images and counters ---===//

#ifndef ZCC_FRONTEND_GLSL_CODEGEN_RESOURCEARGUMENTS_H
#define ZCC_FRONTEND_GLSL_CODEGEN_RESOURCEARGUMENTS_H

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/StringMap.h"

namespace zcc {

/// What a lookup becomes depends on the variable: on its slot, its format, the matrix of its
/// colours. So no function takes a resource. It is copied for those that it is called with, and
/// gets the indices that choose them:
///
///     vec4 read(sampler2D s[2], vec2 p) { return texture(s[1], p); }
///     read(maps[i], v)
///
///     vec4 read$1(vec2 p, int $index) { return texture(maps[$index][1], p); }
///     read$1(v, i)
///
/// Structures with resources are passed without them.
class ResourceArguments {
public:
  explicit ResourceArguments(ParseContext &Context) : Context(Context) {}

  /// False when the shader would need too many copies.
  bool run(AggregateNode &Root);

private:
  struct Call;

  IntermNode *rewrite(IntermNode *Root);
  TypedNode *resolve(TypedNode *Node);
  void passResources(AggregateNode &Node);
  void addArgument(Call &C, TypedNode *Argument, SymbolNode *Parameter);
  void makeCopy(AggregateNode &Function, const Call &C, llvm::StringRef Name);
  IntermNode *copy(IntermNode *Root, llvm::DenseMap<uint32_t, uint32_t> *NewIds = nullptr);
  IntermNode *copyNode(IntermNode *Node, llvm::DenseMap<uint32_t, uint32_t> *NewIds);
  TypedNode *copyExpression(TypedNode *Node) { return copy(Node)->getAsTyped(); }
  SymbolNode *makeVariable(llvm::StringRef Name, const GlslType &Type, unsigned Qualifier);

  ParseContext &Context;
  llvm::StringMap<AggregateNode *> Functions; ///< those that take resources
  /// The names of copies, by the function and what it gets.
  llvm::StringMap<llvm::StringRef> Copies;
  llvm::SmallVector<IntermNode *, 8> Added;
  /// What the parameters of the copies stand for.
  llvm::DenseMap<uint32_t, TypedNode *> Resources;
  uint32_t CopiedNodes = 0;
};

} // namespace zcc

#endif

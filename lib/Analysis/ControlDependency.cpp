//===- ControlDependency.cpp - Which branch decides whether a block runs --===//
//
// Where all ways out of a branch meet again is its immediate post-dominator. From
// each successor we walk up the post-dominator tree to that join point: the blocks
// on the way run only when the branch has chosen this successor.
//
//===----------------------------------------------------------------------===//

#include "Analysis/ControlDependency.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"

using namespace llvm;

namespace zgpu {

void CtrlDepGraph::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.setPreservesAll();
  AU.addRequired<PostDominatorTreeWrapperPass>();
}

bool CtrlDepGraph::runOnFunction(Function &F) {
  build(F, getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree());
  return false;
}

void CtrlDepGraph::build(Function &F, const PostDominatorTree &Tree) {
  Dependents.clear();
  Controllers.clear();
  Joins.clear();
  for (BasicBlock &Branch : F) {
    const DomTreeNode *BranchNode = Tree.getNode(&Branch);
    if (!BranchNode || Branch.getTerminator()->getNumSuccessors() < 2)
      continue;
    if (const DomTreeNode *Join = BranchNode->getIDom())
      Joins[&Branch] = Join->getBlock();
    for (BasicBlock *Successor : successors(&Branch)) {
      const DomTreeNode *Node = Tree.getNode(Successor);
      if (!Node)
        break;
      while (Node != BranchNode->getIDom()) {
        addControlDependence(&Branch, Node->getBlock());
        if (Node == BranchNode) // a loop: the branch decides whether it runs again
          break;
        Node = Node->getIDom();
        assert(Node && "Contorl Dependency: Cannot find branch join point");
      }
    }
  }
}

const std::vector<BasicBlock *> *
CtrlDepGraph::getControlDependents(const BasicBlock *Branch) const {
  auto Entry = Dependents.find(Branch);
  return Entry == Dependents.end() ? nullptr : &Entry->second;
}

BasicBlock *CtrlDepGraph::getControllingBlock(const BasicBlock *Block) const {
  return Controllers.lookup(Block);
}

void CtrlDepGraph::addControlDependence(BasicBlock *Branch, BasicBlock *Dependent) {
  Dependents[Branch].push_back(Dependent);
  Controllers[Dependent] = Branch;
}

char CtrlDepGraph::ID = 0;
static PassEntry<CtrlDepGraph> Entry("CtrlDepGraph", "CtrlDepGraph analysis", false, true);

} // namespace zgpu

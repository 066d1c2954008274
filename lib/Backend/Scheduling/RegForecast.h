//===- RegForecast.h - What the program's own order would still need ------===//
//
// How many registers are alive at each place of a region, if from now on its instructions come in
// the program's order. An instruction that is taken earlier changes that from one place on. So the
// tree holds the differences between neighbours, and the highest sum in each part.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_REGFORECAST_H
#define ZGPU_BACKEND_SCHEDULING_REGFORECAST_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/Support/MathExtras.h"
#include <vector>

namespace zgpu {

class RegForecast {
public:
  void start(llvm::ArrayRef<int> NumAlive) {
    Tree.assign(2 * llvm::PowerOf2Ceil(NumAlive.size()), Part());
    for (unsigned Place = 0, Before = 0; Place != NumAlive.size(); Before = NumAlive[Place++]) {
      const int Difference = NumAlive[Place] - int(Before);
      Tree[Tree.size() / 2 + Place] = {Difference, Difference};
    }
    for (unsigned Node = Tree.size() / 2; --Node;)
      join(Node);
  }

  /// Changes the number at First and all places behind it.
  void add(unsigned First, int Change) {
    unsigned Node = Tree.size() / 2 + First;
    Tree[Node].Sum += Change;
    Tree[Node].Peak += Change;
    while (Node /= 2)
      join(Node);
  }

  /// The highest number at First and all places behind it.
  int getPeak(unsigned First) const {
    unsigned Node = Tree.size() / 2 + First;
    int Before = 0;
    Part Behind = Tree[Node];
    for (; Node > 1; Node /= 2) {
      const Part &Other = Tree[Node ^ 1];
      if (Node % 2)
        Before += Other.Sum;
      else
        Behind = {Behind.Sum + Other.Sum, std::max(Behind.Peak, Behind.Sum + Other.Peak)};
    }
    return Before + Behind.Peak;
  }

private:
  struct Part {
    int Sum = 0, Peak = 0; ///< the highest sum of the first differences, one or more
  };
  void join(unsigned Node) {
    const Part &A = Tree[2 * Node], &B = Tree[2 * Node + 1];
    Tree[Node] = {A.Sum + B.Sum, std::max(A.Peak, A.Sum + B.Peak)};
  }

  std::vector<Part> Tree; ///< the root is 1, and the children of N are 2 N and 2 N + 1
};

} // namespace zgpu

#endif

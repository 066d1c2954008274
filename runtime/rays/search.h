//===- search.h - The way to a ray's next candidate ------------------------===//
//
// The file is included once for each way to search. All give the same hits.
//
//   KEEPS_NODES  goes back to one of the last inner nodes. The others begin at the root again: a
//                search that another shader has interrupted can't do more
//   HAS_UNIT     lets the traversal unit search the trees of instances
//
//===----------------------------------------------------------------------===//

/// Goes on to the next candidate that the shader must judge.
SHARED static bool SEARCH(RayQuery *q) {
  while (!q->isDone) {
    if (HAS_UNIT && q->isInside && q->hasWholeTree) {
      q->hasWholeTree = false;
      if (searchTree(q)) {
        if (!q->isDone)
          leave(q, 0);
        continue;
      }
    }
    // From the root along the trail. The children of the last inner node are looked at in turn.
    uint node = 0, level = 0, hits = 0;
    uint4 children = 0;
    if (KEEPS_NODES && q->level >= q->firstKept) {
      level = q->level;
      node = getKeptNode(q, level);
    } else {
      q->firstKept = 0;
    }
    const uint start = level;
    for (;;) {
      const uint asked = getAsked(q->trail, level);
      const uint8 answer =
          lookAt(toPointer(q->tree), node, (float8)(q->ray.origin, q->ray.direction),
                 asked | q->flagsAndMasks);
      if (!(answer.s0 & IsResult) && answer.s0 & 0xF0) {
        hits = answer.s0 >> 4 & 15;
        children = answer.s1234;
        if (KEEPS_NODES)
          keepNode(q, level, node);
        const uint skipped = asked & ((hits & -hits) - 1); // the ray doesn't meet these
        if (skipped)
          q->trail = setAsked(q->trail, level, asked ^ skipped);
        ++level;
      } else {
        if (answer.s0 & IsResult) {
          if (answer.s0 & IsInstance) {
            const uint index = HAS_PACKED_LEAVES && answer.s1 & PackedInstance
                                   ? answer.s1 >> 6 & 0xFFFFFF
                                   : answer.s1;
            if (isVisible(q, loadInstanceWord(q, index, FLAGS_AT))) {
              q->topTrail = q->trail;
              q->topLevel = level;
              q->trail = ~0u;
              useInstance(q, index);
              break;
            }
          } else {
            takeCandidate(q, node, answer);
            if (answer.s0 & (IsBox | IsNotOpaque)) {
              leave(q, level);
              return true;
            }
            commit(q, 1);
          }
        }
        hits &= hits - 1;
        if (!hits || q->isDone) {
          // The ray meets no other child of the parent, when that one has been asked.
          leave(q, level == start ? level : level - 1);
          break;
        }
        const uint rest = getAsked(q->trail, level - 1);
        q->trail = setAsked(q->trail, level - 1, rest & -(hits & -hits));
      }
      const uint child = getFirst(hits);
      node = child == 0   ? children.x
             : child == 1 ? children.y
             : child == 2 ? children.z
                          : children.w;
    }
  }
  return false;
}

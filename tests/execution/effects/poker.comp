#version 310 es
// What the best five of seven cards are worth.
// groups 1 1 1
// buffer Hands u32 0 4 8 12 48 20 33 48 44 40 36 32 1 2 0 1 2 3 4 5 6 48 49 50 8 9 10 30 4 8 12 16 21 50 51 0 1 4 5 8 9 12 0 8 16 24 32 41 50 0 5 8 13 49 30 38 20 21 22 40 41 44 45 3 7 11 15 19 23 50 0 4 9 13 18 22 27 48 49 50 51 44 45 46 0 8 16 24 32 40 48 36 40 44 48 33 34 35 1 6 11 12 17 22 27 48 1 6 11 12 30 31 6 15 14 27 23 46 29 43 46 26 28 5 42 17 34 13 43 15 17 24 45 20 39 24 18 28 46 5 13 35 10 51 1 14 11 30 42 15 4 49 35 36 39 9 31 21 7 14 24 43 46 7 28 38 45 12 35 49 31 25 22 17 47 1 11 37 45 9 40 47 32 33 41 11 26 46 4 2 32 42 38 44 22 13 43 25 19 18 9 16 24 39 14 7 45 17 51 37 26 19 25 31 44 15 6 32 30 38 28 14 50 11 30 18 4 15 31 51 36 24 3 39 45 48 34 1 48 51 40 12 26 31 20 23 37 11 27 1 14 10 39 32 25 9 1 41 37 33 24 1 14 17 39 49 35 49 33 46 15 24 11 2 33 20 37 32 44 11
// buffer Values u32 40 * 0
// result Values u32 8585216 9175040 7344128 7086080 4521984 2233088 5792800 4390912 6664192 8716288 4587520 8171520 6072420 4980736 4587520 4390912 1292128 1750880 1292928 759653 2305024 829831 620115 1812848 4718592 2828800 1620576 764293 6578176 1690432 1488704 1558912 1558848 1100688 1877856 1218128 5936672 825444 1624928 1620304
precision highp int;
layout(local_size_x = 40) in;
layout(std430, binding = 0) readonly buffer Hands { int cards[40][7]; };
layout(std430, binding = 1) writeonly buffer Values { int values[40]; };

const int HighCard = 0, Pair = 1, TwoPairs = 2, Three = 3, Straight = 4, Flush = 5, FullHouse = 6, Four = 7, StraightFlush = 8;

int takeTop(inout int ranks) { int top = findMSB(ranks); ranks &= ~(1 << top); return top; }
int straightOf(int ranks) {
  ranks = ranks << 1 | (ranks >> 12 & 1);
  int run = ranks & ranks >> 1 & ranks >> 2 & ranks >> 3 & ranks >> 4;
  return run == 0 ? -1 : findMSB(run) + 3;
}
int five(int kind, int ranks, int n) { int v = kind; for (int i = 0; i < 5; ++i) v = v << 4 | (i < n ? takeTop(ranks) : 0); return v; }

int judge(const int hand[7]) {
  int suits[4] = int[4](0, 0, 0, 0), times[5] = int[](0, 0, 0, 0, 0), all = 0;
  int seen[13];
  for (int r = 0; r < 13; ++r) seen[r] = 0;
  for (int i = 0; i < hand.length(); ++i) {
    int rank = hand[i] >> 2;
    suits[hand[i] & 3] |= 1 << rank; all |= 1 << rank; ++seen[rank];
  }
  for (int r = 0; r < 13; ++r) times[seen[r]] |= 1 << r;
  int flush = 0;
  for (int s = 0; s < 4; ++s) if (bitCount(suits[s]) >= 5) flush = suits[s];
  int s;
  if (flush != 0 && (s = straightOf(flush)) >= 0) return StraightFlush << 20 | s << 16;
  if (times[4] != 0) { int four = takeTop(times[4]); all &= ~(1 << four); return Four << 20 | four << 16 | takeTop(all) << 12; }
  if (times[3] != 0 && (times[2] != 0 || bitCount(times[3]) > 1)) {
    int three = takeTop(times[3]), two = times[3] | times[2];
    return FullHouse << 20 | three << 16 | takeTop(two) << 12;
  }
  if (flush != 0) return five(Flush, flush, 5);
  if ((s = straightOf(all)) >= 0) return Straight << 20 | s << 16;
  if (times[3] != 0) { int v = Three << 8 | takeTop(times[3]) << 4; v |= takeTop(times[1]); return v << 12 | takeTop(times[1]) << 8; }
  if (bitCount(times[2]) > 1) {
    int a = takeTop(times[2]), b = takeTop(times[2]), rest = times[1] | times[2];
    return TwoPairs << 20 | a << 16 | b << 12 | takeTop(rest) << 8;
  }
  if (times[2] != 0) { int p = takeTop(times[2]); return Pair << 20 | p << 16 | (five(0, times[1], 3) >> 4); }
  return five(HighCard, all, 5);
}
void main() { values[gl_LocalInvocationID.x] = judge(cards[gl_LocalInvocationID.x]); }

/*
 * Compares RegForecast with a plain array under random changes: adding at a place changes the
 * numbers from there to the end, and the peak asked for is the largest number from a place to the
 * end.
 */
#include "Backend/Scheduling/RegForecast.h"
#include "gtest/gtest.h"
#include <random>

using namespace zgpu;

TEST(RegForecast, KnowsThePeakBehindEachPlace) {
  std::mt19937 Random(1);
  // Sizes on and off powers of two, down to a single place.
  for (unsigned Size : {1, 2, 5, 8, 100}) {
    std::vector<int> Numbers(Size);
    for (int &Number : Numbers)
      Number = Random() % 50;
    RegForecast Forecast;
    Forecast.start(Numbers);
    for (unsigned Step = 0; Step != 200; ++Step) {
      const unsigned First = Random() % Size;
      const int Change = int(Random() % 5) - 2;
      Forecast.add(First, Change);
      for (unsigned Place = First; Place != Size; ++Place)
        Numbers[Place] += Change;
      const unsigned Asked = Random() % Size;
      ASSERT_EQ(Forecast.getPeak(Asked), *std::max_element(Numbers.begin() + Asked, Numbers.end()));
    }
  }
}

#!/bin/sh
# no-memory.sh BUILD [PLACES]: one allocation fails, or all from one on, at each of 3,000 places of each kind of request.
# Takes some minutes with a release build.
cd "$1" || exit 2
export PLACES=${2:-3000} PLACE_STEP=${JOBS:-$(nproc)} FIRST_PLACE
wrong=0
FIRST_PLACE=0
while [ $FIRST_PLACE -lt $PLACE_STEP ]; do
  ./Driver_tests --gtest_brief=1 --gtest_filter='*NoMemory.*' &
  jobs="$jobs $!"
  FIRST_PLACE=$((FIRST_PLACE + 1))
done
for job in $jobs; do wait $job || wrong=1; done
exit $wrong

#!/bin/sh
# damage.sh BUILD [TRIES]: 100,000 damaged files, seven kinds side by side.
cd "$1" || exit 2
export HARD_TRIES=$((${2:-100000} / 7))
wrong=0
for kind in SPIRV IR Program StoredProgram Log StoredRays Object; do
  ./Driver_tests --gtest_brief=1 --gtest_filter="*Damaged*/$kind" &
  jobs="$jobs $!"
done
for job in $jobs; do wait $job || wrong=1; done
exit $wrong

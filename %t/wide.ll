; WIDE: Integers of more than 64 bits aren't supported{{.*}}%y = add i128 %x, 1
define void @f(i128 %x) {
  %y = add i128 %x, 1
  ret void
}


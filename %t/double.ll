; DOUBLE: Invalid type{{.*}}%y = fpext float %x to double
define double @f(float %x) {
  %y = fpext float %x to double
  ret double %y
}

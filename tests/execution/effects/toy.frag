// texture u_image 2x1 0.5 1 0.25 1 | 1 0.25 0.5 0.25
// uniform u_haze f32 0.5 0.6 0.7
// uniform u_flags i32 1 0
// result gl_FragColor f32 0.499755859 0.599121094 0.0874633789 1 | 0.40625 0.158447266 0.596191406 0.25
// near 0.02
precision mediump float;
uniform sampler2D u_image;
uniform vec3 u_haze;
uniform bool u_flags[2];
varying lowp vec4 v_colour;
varying vec2 v_texture;
varying float v_fog;
void main() {
  lowp vec4 texel = texture2D(u_image, v_texture);
  if (u_flags[1] && texel.a < 0.5) discard;
  vec4 base = texel * v_colour;
  if (u_flags[0]) {
    float grey = dot(base.rgb, vec3(0.3, 0.59, 0.11));
    base.rgb = mix(vec3(grey), base.rgb, 1.25);
  }
  gl_FragColor = vec4(mix(u_haze, clamp(base.rgb, 0.0, 1.0), v_fog), base.a);
}

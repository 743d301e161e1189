import type { HdrTransfer } from "../../../media/info/transferClass";

export interface HdrSource {
  transfer: HdrTransfer;
  /** Of PQ content. */
  peakNits?: number;
}

/** The display that the HLG system gamma and the PQ knee aim at. */
const TONE_MAP_TARGET_NITS = 400;
const DEFAULT_PQ_PEAK_NITS = 1000;
const SDR_WHITE_NITS = 203;
const PQ_MAX_NITS = 10_000;
/** SMPTE ST 2084. */
const PQ = { m1: 0.1593017578125, m2: 78.84375, c1: 0.8359375, c2: 18.8515625, c3: 18.6875 };

const float = (value: number) => value.toFixed(6);

/** Returns the PQ signal, from 0 to 1, of a luminance. */
function pqEncode(nits: number): number {
  const power = (Math.max(nits, 0) / PQ_MAX_NITS) ** PQ.m1;
  return ((PQ.c1 + PQ.c2 * power) / (1 + PQ.c3 * power)) ** PQ.m2;
}

export const VERTEX_SHADER = `#version 300 es
layout(location = 0) in vec2 aPosition;
layout(location = 1) in vec2 aTexCoord;
out vec2 vTexCoord;
void main() {
  gl_Position = vec4(aPosition, 0.0, 1.0);
  vTexCoord = aTexCoord;
}`;

/** BT.2100's inverse OETF and system gamma. The signal's nominal peak becomes SDR white. */
function hlgToLinear(): string {
  const gamma = 1.2 + 0.42 * Math.log10(TONE_MAP_TARGET_NITS / 1000);
  return `
vec3 toLinear(vec3 signal) {
  vec3 upper = (exp((signal - 0.55991073) / 0.17883277) + 0.28466892) / 12.0;
  vec3 scene = mix(signal * signal / 3.0, upper, step(0.5, signal));
  float luma = dot(scene, vec3(0.2627, 0.6780, 0.0593));
  return scene * pow(max(luma, 1e-6), ${float(gamma - 1)});
}`;
}

/** BT.2390's EETF in PQ signal space, then ST 2084's EOTF. */
function pqToLinear(peakNits: number): string {
  const maxLum = pqEncode(peakNits);
  const maxLumNorm = pqEncode(TONE_MAP_TARGET_NITS) / maxLum;
  const kneeStart = 1.5 * maxLumNorm - 0.5;
  // Above the stated peak the spline runs away and decodes to NaN, so its input ends at 1.
  const knee = `
  const float maxLum = ${float(maxLum)}, maxLumNorm = ${float(maxLumNorm)}, ks = ${float(kneeStart)};
  vec3 e1 = min(signal / maxLum, 1.0);
  vec3 t = (e1 - ks) / (1.0 - ks), t2 = t * t, t3 = t2 * t;
  vec3 spline = (2.0 * t3 - 3.0 * t2 + 1.0) * ks + (t3 - 2.0 * t2 + t) * (1.0 - ks)
    + (3.0 * t2 - 2.0 * t3) * maxLumNorm;
  signal = mix(e1, spline, step(ks, e1)) * maxLum;`;
  return `
vec3 toLinear(vec3 signal) {${Number(float(kneeStart)) < 1 ? knee : ""}
  vec3 y = pow(max(signal, 0.0), vec3(1.0 / ${PQ.m2}));
  vec3 light = pow(max(y - ${PQ.c1}, 0.0) / (${PQ.c2} - ${PQ.c3} * y), vec3(1.0 / ${PQ.m1}));
  return light * ${float(PQ_MAX_NITS / SDR_WHITE_NITS)};
}`;
}

/** Returns the shader that turns BT.2100 video into sRGB, with the source's constants written into it. */
export function buildToneMapFragmentShader({ transfer, peakNits }: HdrSource): string {
  return `#version 300 es
precision highp float;
uniform sampler2D uTexture;
in vec2 vTexCoord;
out vec4 color;
${transfer === "hlg" ? hlgToLinear() : pqToLinear(peakNits || DEFAULT_PQ_PEAK_NITS)}
void main() {
  vec3 bt2020 = toLinear(texture(uTexture, vTexCoord).rgb);
  vec3 bt709 = clamp(vec3(
    dot(bt2020, vec3(1.6605, -0.5877, -0.0728)),
    dot(bt2020, vec3(-0.1246, 1.1329, -0.0083)),
    dot(bt2020, vec3(-0.0182, -0.1006, 1.1187))), 0.0, 1.0);
  color = vec4(mix(bt709 * 12.92, 1.055 * pow(bt709, vec3(1.0 / 2.4)) - 0.055, step(0.0031308, bt709)), 1.0);
}`;
}

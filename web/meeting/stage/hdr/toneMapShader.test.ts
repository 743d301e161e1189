import { expect, it } from "vitest";
import { buildToneMapFragmentShader } from "./toneMapShader";

it.each([
  [undefined, ["0.751827", "0.867990", "0.801985"]],
  [4000, ["0.902572", "0.723021", "0.584531"]],
  [10_000, ["1.000000", "0.652579", "0.478868"]],
  [400, undefined],
])("writes the knee for a peak of %s nits", (peakNits, constants) => {
  const shader = buildToneMapFragmentShader({ transfer: "pq", peakNits });
  expect(/maxLum = (.+), maxLumNorm = (.+), ks = (.+);/.exec(shader)?.slice(1)).toEqual(constants);
});

import { expect, test } from "vitest";
import { choosePath, type PathFacts, type PlaybackPath } from "./choosePath";

const FIRST_FILE: PathFacts = {
  isDirect: false,
  isProtected: false,
  nativeFairplay: undefined,
  isNewSource: false,
  instance: null,
  isHlsSupported: true,
  isManagedMediaSourceOnly: false,
  isFramed: false,
};
const unprotected = { config: { emeEnabled: false } };
const encrypted = { config: { emeEnabled: true } };
const nextFile = { isNewSource: true, instance: unprotected };
const nextOnIphone = { ...nextFile, isManagedMediaSourceOnly: true };
const fairplay = {
  isProtected: true,
  nativeFairplay: { certificateUrl: "/certificate", licenseUrl: "/license" },
};
const withoutHls = { isHlsSupported: false };

test.each<[rule: string, facts: Partial<PathFacts>, kind: PlaybackPath["kind"]]>([
  ["the first file", {}, "newInstance"],
  ["a renewed URL of the same file", { instance: unprotected }, "goOn"],
  ["the next file", nextFile, "newInstance"],
  ["the next file on an iPhone", nextOnIphone, "replaceSource"],
  ["a protected file on an iPhone", { ...nextOnIphone, isProtected: true }, "newInstance"],
  ["the file after a protected one on an iPhone", { ...nextOnIphone, instance: encrypted }, "newInstance"],
  ["a direct file", { ...nextOnIphone, isDirect: true }, "direct"],
  ["a direct file without hls.js, in a frame", { ...withoutHls, isFramed: true, isDirect: true }, "direct"],
  ["FairPlay", { ...nextOnIphone, ...fairplay }, "nativeFairplay"],
  ["FairPlay in a frame", { ...fairplay, isFramed: true }, "nativeFairplay"],
  ["FairPlay without hls.js", { ...fairplay, ...withoutHls }, "nativeFairplay"],
  ["FairPlay without hls.js, in a frame", { ...fairplay, ...withoutHls, isFramed: true }, "unsupported"],
  ["any other file without hls.js", withoutHls, "unsupported"],
])("%s", (_case, facts, kind) => expect(choosePath({ ...FIRST_FILE, ...facts }).kind).toBe(kind));

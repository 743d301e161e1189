import { expect, it } from "vitest";
import type { SelectedSource } from "../../stores/selectedSource";
import {
  type LoopbackFacts,
  loopbackOverlayState,
  type PreviewFacts,
  previewOverlayState,
  previewSourceKey,
} from "./previewRules";

const CONNECTED = { connectionState: "connected", error: null, hasVideo: true, isBlocked: false } as const;
const WAITING = { ...CONNECTED, connectionState: "new", hasVideo: false } as const;
type Facts = PreviewFacts & { loopback: LoopbackFacts; enginePreview?: string };
const SHOWN: Facts = {
  isLive: false,
  isLoading: false,
  engine: "ready",
  enginePreview: "connected",
  loopback: CONNECTED,
};

it.each<[rule: string, facts: Partial<Facts>, shown: string | undefined]>([
  ["the picture alone once it is there", {}, undefined],
  [
    "an error also while live",
    { isLive: true, loopback: { ...WAITING, error: "No engine." } },
    expect.stringMatching(/^No engine\.\nFor/),
  ],
  ["live before loading", { isLive: true, isLoading: true, loopback: WAITING }, "off"],
  ["a start over the running picture", { isLoading: true }, "Loading…"],
  ["an engine that is not ready", { engine: "awaited", enginePreview: undefined }, "Initializing…"],
  ["an engine that never comes", { engine: "missing" }, expect.stringContaining("virus scanner")],
  [
    "a preview that the engine does not serve",
    { enginePreview: "disconnected", loopback: { ...WAITING, connectionState: "disconnected" } },
    "Preview not active",
  ],
  [
    "a preview that has just been asked for",
    { enginePreview: "disconnected", loopback: WAITING },
    "Connecting preview…",
  ],
  [
    "a handshake under way",
    { loopback: { ...WAITING, connectionState: "connecting" } },
    "Connecting preview…",
  ],
  [
    "a connection that has no frame yet",
    { loopback: { ...CONNECTED, hasVideo: false } },
    "Connecting preview…",
  ],
  [
    "another preview in its way",
    { loopback: { ...WAITING, connectionState: "closed", isBlocked: true } },
    "Connecting preview…",
  ],
])("shows %s", (_rule, facts, shown) => {
  const all = { ...SHOWN, ...facts };
  const state = previewOverlayState(loopbackOverlayState(all.loopback, all.enginePreview), all);
  expect("text" in state ? state.text : state.kind === "off" ? "off" : undefined).toEqual(shown);
});

it.each<[source: SelectedSource | null, isHdr: boolean, key: string]>([
  [null, true, ""],
  [{ type: "window", windowId: 7 }, false, "7"],
  [{ type: "window", windowId: 7 }, true, "7|hdr"],
  [{ type: "screen" }, false, ""],
  [{ type: "premiere" }, true, "premiere|hdr"],
  [{ type: "file", filePath: "C:\\Reels\\a.mov" }, true, "C:\\Reels\\a.mov|hdr|file"],
])("names what is previewed: %o, HDR %s", (source, isHdr, key) => {
  expect(previewSourceKey(source, isHdr)).toBe(key);
});

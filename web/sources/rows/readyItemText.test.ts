import { expect, it } from "vitest";
import type { ViewerLoss } from "../../stores/viewerLosses";
import type { ReadyItem } from "./readyItem";
import {
  hasKeyframeWarning,
  keyframeGapLabel,
  realTimeLosses,
  secondLineOf,
  viewerNotesOf,
} from "./readyItemText";

const FILE: ReadyItem = {
  id: "f",
  name: "Dune_Study_v03.mov",
  status: "ready",
  source: "local",
  selectable: true,
  durationLabel: "0:48",
  sizeLabel: "312.4 MB",
};

it.each<[Partial<ReadyItem>, string]>([
  [{}, "Ready | 0:48 | 312.4 MB"],
  [
    { source: "frameio", expiresAt: +new Date(2026, 4, 2, 15, 10) },
    "Ready | 0:48 | 312.4 MB | until Sat 15:10",
  ],
  [{ cut: "cut of Thu 10:58" }, "Ready | cut of Thu 10:58"],
  [
    { cut: "cut of Thu 10:58", facts: ["Ready", "Buffering: 64%"] },
    "Ready | Buffering: 64% | cut of Thu 10:58",
  ],
  [
    { cut: "cut of Thu 10:58", facts: ["Viewers wait for the upload", "Buffering: 64%"] },
    "Viewers wait for the upload | cut of Thu 10:58",
  ],
  [{ source: "screenshare", subtitle: "Window", durationLabel: undefined, sizeLabel: undefined }, "Window"],
  [{ status: "failed", disabledReason: "Turn off DRM to use this" }, "Turn off DRM to use this"],
  [{ status: "failed" }, "Upload failed. Click to try again."],
  [{ status: "failed", error: "The disk is full" }, "The disk is full"],
  [{ status: "starting", drmWarming: true }, "Warming DRM..."],
  [{ status: "buffering", stepPhase: "converting", convertPercent: 42 }, "Step 1/2 | Converting: 42%"],
  [
    { status: "buffering", stepPhase: "converting", convertStageLabel: "preparing-audio", drmWarming: true },
    "Step 1/2 | Preparing audio: 0%",
  ],
  [{ status: "buffering", stepPhase: "converting", convertPercent: 100, drmWarming: true }, "Warming DRM..."],
  [{ status: "buffering", stepPhase: "buffering", bufferingPercent: 7 }, "Step 2/2 | Buffering: 7%"],
  [{ status: "buffering", hasEnoughSegments: true, bufferingPercent: 64 }, "Ready | Buffering: 64%"],
  [{ status: "buffering", bufferingPercent: 3 }, "0:48 | 312.4 MB | Buffering: 3%"],
])("%o reads %s", (change, text) => {
  expect(secondLineOf({ ...FILE, ...change }, true).parts.join(" | ")).toBe(text);
});

it.each<[Partial<ReadyItem>, ViewerLoss, string, string]>([
  [{}, {}, "", ""],
  [{}, { trackCount: 8 }, "Only the first of 8 sound tracks will be heard", ""],
  [{}, { isH265: true }, "H.265: some browsers can't play it. For everybody, export it as H.264.", ""],
  [{ source: "webrtc" }, { isUndecodable: true }, "", "Viewers won't hear it in real time."],
  [
    { source: "screenshare", isSilent: true },
    {},
    "No sound. For sound, share a tab from Chrome, with its audio.",
    "",
  ],
])("%o with %o: says what viewers will miss", (change, loss, note, losses) => {
  const item = { ...FILE, ...change };
  expect([viewerNotesOf(item, loss).join(" "), realTimeLosses(item, loss).join(" ")]).toEqual([note, losses]);
});

it("warns of sparse key frames in real-time files only", () => {
  expect(hasKeyframeWarning({ ...FILE, source: "webrtc", keyframeGapSec: 8 })).toBe(false);
  expect(hasKeyframeWarning({ ...FILE, source: "webrtc", keyframeGapSec: 11.4 })).toBe(true);
  expect(hasKeyframeWarning({ ...FILE, keyframeGapSec: 60 })).toBe(false);
  expect([11.4, 59.6, 119.7, 125].map(keyframeGapLabel)).toEqual(["11 s", "1:00", "2:00", "2:05"]);
});

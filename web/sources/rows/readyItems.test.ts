// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { MediaPackageItem } from "../../stores/uploadQueueState";
import type { ReadyItem } from "./readyItem";
import { type MediaPackageRowContext, mediaPackageToReadyItem } from "./readyItems";

const ITEM: MediaPackageItem = {
  id: "item",
  fileId: "item",
  name: "a.mp4",
  status: "ingesting",
  channelId: "mp-1",
  directPlaybackUrl: "/out/v1/mp-1/index.m3u8",
};
const IDLE: MediaPackageRowContext = {
  bufferingPercent: 0,
  pipelinePhase: "idle",
  convertProgress: { done: 0, total: 0 },
  convertStageLabel: "transcoding",
  hasEnoughSegments: false,
};
const BUFFERING = { pipelinePhase: "buffering", bufferingPercent: 60 } as const;

test.each<
  [
    rule: string,
    item: Partial<MediaPackageItem>,
    context: Partial<MediaPackageRowContext>,
    Partial<ReadyItem>,
  ]
>([
  ["starts", {}, {}, { status: "starting", selectable: false }],
  [
    "is converted first",
    {},
    { pipelinePhase: "converting", convertProgress: { done: 2, total: 3 } },
    { status: "buffering", stepPhase: "converting", convertPercent: 67, selectable: false },
  ],
  ["is then buffered", {}, BUFFERING, { stepPhase: "buffering", bufferingPercent: 60, selectable: false }],
  [
    "can be chosen with enough segments",
    {},
    { ...BUFFERING, hasEnoughSegments: true },
    { bufferingPercent: 60, hasEnoughSegments: true, selectable: true },
  ],
  // The progress is another file's.
  [
    "waits meanwhile",
    { status: "queued" },
    { ...BUFFERING, hasEnoughSegments: true },
    { status: "queued", bufferingPercent: undefined, selectable: false },
  ],
  [
    "waits for the line, until it is pressed",
    {},
    { ...BUFFERING, isHeldBack: true },
    { facts: ["Waits while you are live"], selectable: true },
  ],
  [
    "can't be chosen without a URL",
    { status: "ready", directPlaybackUrl: undefined },
    {},
    { selectable: false },
  ],
  [
    "is known by its channel, which knows its protection",
    { channelId: "mp-drm-1", useDrm: false },
    {},
    { id: "mp-drm-1", isDrm: true },
  ],
  [
    "is known by itself before it has a channel",
    { channelId: undefined, useDrm: true },
    {},
    { id: "item", isDrm: true },
  ],
])("a file %s", (_rule, item, context, expected) =>
  expect(mediaPackageToReadyItem({ ...ITEM, ...item }, { ...IDLE, ...context })).toMatchObject(expected),
);

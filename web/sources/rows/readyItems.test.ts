// @vitest-environment jsdom
import { expect, test } from "vitest";
import { NO_PROGRESS } from "../../stores/mediaPackageProgress";
import type { MediaPackageItem } from "../../stores/uploadQueueState";
import { cutText } from "./cuts";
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
const RUNNING: MediaPackageRowContext = { currentId: "item", isSending: false };
const buffering = (done: number) => ({
  progress: { ...NO_PROGRESS, pipelinePhase: "buffering" as const, pushed: { done, total: 10 } },
});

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
    {
      progress: {
        ...NO_PROGRESS,
        pipelinePhase: "converting",
        convertProgress: { kind: "transcoding", done: 2, total: 3 },
      },
    },
    {},
    { status: "buffering", stepPhase: "converting", convertPercent: 67, selectable: false },
  ],
  [
    "is then buffered",
    buffering(4),
    {},
    { stepPhase: "buffering", bufferingPercent: 40, selectable: false, facts: undefined },
  ],
  [
    "can be chosen with enough segments",
    buffering(6),
    {},
    { bufferingPercent: 60, hasEnoughSegments: true, selectable: true },
  ],
  [
    "can't be chosen before it is served",
    buffering(6),
    { unservedChannels: ["mp-1"] },
    { selectable: false },
  ],
  [
    "waits for another one, until it is pressed",
    { status: "queued" },
    { currentId: "other" },
    { status: "queued", facts: ["Queued"], selectable: true },
  ],
  [
    "lets another one go first",
    buffering(6),
    { currentId: "other" },
    { facts: ["Ready", "Waits at 60%"], selectable: true },
  ],
  [
    "waits for the line",
    buffering(4),
    { currentId: null, isSending: true },
    { facts: ["Waits while you are live"], selectable: true },
  ],
  [
    "can't be chosen without a URL",
    { status: "ready", directPlaybackUrl: undefined },
    {},
    { selectable: false },
  ],
  [
    "is told by its date once the page can't look at it any more",
    { status: "ready", modifiedAt: 1_000 },
    {},
    { cut: cutText({ modifiedAt: 1_000 }) },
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
  expect(mediaPackageToReadyItem({ ...ITEM, ...item }, { ...RUNNING, ...context })).toMatchObject(expected),
);

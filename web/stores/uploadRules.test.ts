import { describe, expect, it } from "vitest";
import {
  type FileAnswer,
  nextUpload,
  type PageFacts,
  type RowFacts,
  type Upload,
  type UploadEvent,
  uploadNow,
  uploadTexts,
  whichFile,
} from "./uploadRules";

const upload = (facts: Partial<Upload> = {}): Upload => ({
  id: "a",
  status: "queued",
  progress: 0,
  ...facts,
});
const stopped = (why: "outage" | "file" | "refused" | "fault", hasStored = false): UploadEvent => ({
  type: "stopped",
  why,
  error: "No video",
  hasStored,
});
const times = <Item>(count: number, item: Item) => Array.from({ length: count }, () => item);

describe("an upload", () => {
  it.each<[rule: string, before: Partial<Upload>, events: UploadEvent[], after: Partial<Upload>]>([
    ["outlasts any outage", { status: "processing" }, times(99, stopped("outage")), { status: "processing" }],
    ["waits for a file that can't be read", {}, [stopped("file")], { status: "queued", waitsFor: "file" }],
    ["goes on with it", { waitsFor: "file" }, [{ type: "found" }], { waitsFor: undefined }],
    ["ends when its file can't be used", {}, [stopped("refused")], { status: "failed", error: "No video" }],
    ["is tried again after a fault", {}, times(4, stopped("fault")), { fruitlessRuns: 4 }],
    ["waits for a press after five", {}, times(5, stopped("fault")), { status: "queued", waitsFor: "press" }],
    [
      "counts only runs that stored nothing",
      {},
      [...times(4, stopped("fault")), stopped("fault", true), ...times(4, stopped("fault"))],
      { fruitlessRuns: 4 },
    ],
    [
      "has new tries after a press",
      { waitsFor: "press", fruitlessRuns: 5 },
      [{ type: "pressed", at: 7 }, stopped("fault")],
      { pressedAt: 7, waitsFor: undefined },
    ],
    [
      "never goes back",
      { status: "completed", progress: 100 },
      [stopped("refused")],
      { status: "completed" },
    ],
  ])("%s", (_rule, before, events, after) =>
    expect(events.reduce(nextUpload, upload(before))).toMatchObject(after),
  );
});

describe("the bandwidth belongs to", () => {
  const film = upload({ id: "film", status: "processing" });
  const clip = upload({ id: "clip" });
  it.each<[rule: string, uploads: Upload[], page: Partial<PageFacts>, id?: string]>([
    ["the first of the list", [film, clip], {}, "film"],
    ["a clip that was pressed", [film, { ...clip, pressedAt: 1 }], {}, "clip"],
    ["also before the film on air", [film, { ...clip, pressedAt: 1 }], { onAir: "film" }, "clip"],
    [
      "but the film on air once the clip can be presented",
      [film, { ...clip, status: "processing", pressedAt: 1 }],
      { onAir: "film" },
      "film",
    ],
    [
      "the latest press",
      [
        { ...film, pressedAt: 1 },
        { ...clip, status: "processing", pressedAt: 2 },
      ],
      {},
      "clip",
    ],
    ["the next, if a file is away", [{ ...film, waitsFor: "file" }, clip], {}, "clip"],
    ["the live picture", [film, clip], { isSending: true }],
    ["beside it to what is wanted", [film, { ...clip, pressedAt: 1 }], { isSending: true }, "clip"],
  ])("%s", (_rule, uploads, page, id) =>
    expect(uploadNow(uploads, { onAir: null, isSending: false, ...page })?.id).toBe(id),
  );
});

describe("a picked file", () => {
  const take = { name: "take.mov", size: 9, modifiedAt: 5 };
  const listed = { ...take, isOnAir: false, isUseless: false };
  const playing = { path: "/a", isOnAir: true, isReopenable: true };
  it.each<[rule: string, picked: object, entry: object | undefined, answer: FileAnswer]>([
    ["is new", {}, undefined, "new"],
    ["is known by its content", {}, {}, "known"],
    ["is known on air, too", {}, { isOnAir: true }, "known"],
    ["takes the place of a failed one", {}, { isUseless: true }, "newer"],
    ["takes the place of its former version", { path: "/a", size: 8 }, { path: "/a" }, "newer"],
    ["from another folder is asked about", { path: "/b", size: 8 }, { path: "/a" }, "unclear"],
    ["is asked about in a browser", { modifiedAt: 6 }, {}, "unclear"],
    ["is asked about if nobody knows the listed one's date", {}, { modifiedAt: undefined }, "unclear"],
    ["is known if it is older than what is stored", {}, { modifiedAt: undefined, storedAt: 60_006 }, "known"],
    ["is asked about if it may be newer", {}, { modifiedAt: undefined, storedAt: 60_005 }, "unclear"],
    [
      "is asked about if it may be an older version from another folder",
      { path: "/old/take.mov" },
      { path: "/new/take.mov", modifiedAt: undefined, storedAt: 60_006 },
      "unclear",
    ],
    ["replaces nothing that is on air", { size: 8 }, { isOnAir: true }, "onAir"],
    [
      "is shown if it is a new export of the real-time film on air",
      { path: "/a", size: 8 },
      playing,
      "newExport",
    ],
    ["isn't shown if it lies in another folder", { path: "/b", size: 8 }, playing, "onAir"],
    ["isn't shown again to be uploaded", { path: "/a" }, { ...playing, isUseless: true }, "onAir"],
  ])("%s", (_rule, picked, entry, answer) =>
    expect(whichFile({ ...take, ...picked }, entry && { ...listed, ...entry })).toBe(answer),
  );
});

describe("a row", () => {
  const playable = { status: "processing", progress: 60 } as const;
  it.each<[text: string, item: Partial<Upload & { duration: number }>, page?: Partial<RowFacts>]>([
    ["Getting ready...", {}],
    ["Ready | Buffering: 60%", playable],
    // 24 min remain to be stored, which takes 96 at a quarter of the film's speed.
    ["Plays without stops in 36 min | Buffering: 60%", { ...playable, duration: 3_600, pace: 0.25 }],
    ["Ready | Buffering: 60%", { ...playable, duration: 3_600, pace: 0.4 }],
    ["Queued", {}, { isCurrent: false }],
    ["Ready | Waits at 60%", { ...playable, duration: 3_600, pace: 0.25 }, { isCurrent: false }],
    ["Ready | Waits while you are live", playable, { isCurrent: false, isSending: true }],
    ["Queued", { pressedAt: 1 }, { isCurrent: false, isSending: true }],
    ["Ready | Waiting for the network", playable, { outage: "network" }],
    ["Sign in to go on", {}, { outage: "session" }],
    ["Sign in in another tab to go on", {}, { outage: "session", isDesktop: false }],
    ["The file can't be reached", { waitsFor: "file" }, { isCurrent: false }],
    ["This file can't be read. Pick it again.", { waitsFor: "file" }, { isDesktop: false }],
  ])("reads %s", (text, item, page) => {
    const facts = { isDesktop: true, isSending: false, isCurrent: true, outage: null, ...page };
    expect(uploadTexts(upload(item), facts).join(" | ")).toBe(text);
  });
});

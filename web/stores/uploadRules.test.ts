import { describe, expect, it } from "vitest";
import {
  type ListedCut,
  nextUpload,
  type PageFacts,
  placeOfPicked,
  type RowFacts,
  type Upload,
  type UploadEvent,
  uploadNow,
  uploadTexts,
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
  const take = { name: "take.mov", size: 9, modifiedAt: 5, path: "/a" };
  const copy = { path: "/b" };
  const next = { size: 8, modifiedAt: 6 };
  const playing = { isRealTime: true, isStored: false };
  const undated = { ...copy, modifiedAt: undefined };
  it.each<[rule: string, picked: object, entry: Partial<ListedCut>, place: "row" | "beside" | "instead"]>([
    ["takes the row of its content", {}, {}, "row"],
    ["takes it also from another folder", copy, {}, "row"],
    ["takes it also on air", {}, { isOnAir: true }, "row"],
    ["is added beside another cut of its name", next, {}, "beside"],
    ["is added beside another cut on air", next, { isOnAir: true }, "beside"],
    [
      "is added beside an older cut from another folder",
      { ...copy, modifiedAt: 4 },
      { isStored: false },
      "beside",
    ],
    ["is added beside another film", { name: "b.mov" }, { isUseless: true }, "beside"],
    ["is added beside one whose date nobody knows", {}, undated, "beside"],
    ["takes the row of what was stored after its last change", copy, { ...undated, storedAt: 60_006 }, "row"],
    ["is added beside what was stored before that", copy, { ...undated, storedAt: 60_005 }, "beside"],
    ["is added beside what was stored from another folder", {}, { ...undated, storedAt: 60_006 }, "beside"],
    ["takes the place of one that has failed", {}, { isUseless: true }, "instead"],
    ["leaves a namesake elsewhere that has failed", { ...copy, ...next }, { isUseless: true }, "beside"],
    ["leaves one on air that has failed", {}, { isUseless: true, isOnAir: true }, "beside"],
    ["takes the place of an upload whose file it has overwritten", next, { isStored: false }, "instead"],
    [
      "takes the place of one that can't be read",
      next,
      { path: undefined, isUnreadable: true, isStored: false },
      "instead",
    ],
    ["is played from its path, as the film before", next, playing, "instead"],
    ["is shown by a press on its row if that is on air", next, { ...playing, isOnAir: true }, "row"],
    ["is added beside a film that is played from another path", { ...copy, ...next }, playing, "beside"],
    ["takes the place of one that was played, to be uploaded", { isRealTime: false }, playing, "instead"],
    [
      "is uploaded beside a film that is played on air",
      { isRealTime: false },
      { ...playing, isOnAir: true },
      "beside",
    ],
  ])("%s", (_rule, picked, entry, place) => {
    const { row, gone } = placeOfPicked({ ...take, isRealTime: true, ...picked }, [
      { ...take, isOnAir: false, isStored: true, ...entry },
    ]);
    expect(row ? "row" : gone.length > 0 ? "instead" : "beside").toBe(place);
  });
});

describe("a row", () => {
  const playable = { status: "processing", progress: 60 } as const;
  it.each<[text: string, item: Partial<Upload & { duration: number }>, page?: Partial<RowFacts>]>([
    ["", {}],
    ["Ready | Buffering: 60%", playable],
    // 24 min remain to be stored, which takes 96 at a quarter of the film's speed.
    ["Plays without stops in 36 min | Buffering: 60%", { ...playable, duration: 3_600, pace: 0.25 }],
    ["Ready | Buffering: 60%", { ...playable, duration: 3_600, pace: 0.4 }],
    ["Queued", {}, { isCurrent: false }],
    ["Ready | Waits at 60%", { ...playable, duration: 3_600, pace: 0.25 }, { isCurrent: false }],
    ["Ready | Waits while you are live", playable, { isCurrent: false, isSending: true }],
    ["Queued", { pressedAt: 1 }, { isCurrent: false, isSending: true }],
    ["Ready | Waiting for the network", playable, { outage: "network" }],
    ["Your company's storage refuses the upload", {}, { outage: "storage" }],
    ["Sign in to go on", {}, { outage: "session" }],
    ["Sign in in another tab to go on", {}, { outage: "session", isDesktop: false }],
    ["The file can't be reached", { waitsFor: "file" }, { isCurrent: false }],
    ["This file can't be read. Pick it again.", { waitsFor: "file" }, { isDesktop: false }],
  ])("reads %s", (text, item, page) => {
    const facts = { isDesktop: true, isSending: false, isCurrent: true, outage: null, ...page };
    expect((uploadTexts(upload(item), facts) ?? []).join(" | ")).toBe(text);
  });
});

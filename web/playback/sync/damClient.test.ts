import { expect, test } from "vitest";
import { DAMClient } from "./damClient";

const urls = (name: string) => ({ high: `/${name}/high.m3u8`, low: `/${name}/low.m3u8` });
const FILE = { roomId: "7", assetId: "a", damType: "local", manifestUrls: urls("a") };

test("a phone stays on the low rendition when its URLs are replaced", () => {
  const [phone, desktop] = [new DAMClient(FILE, "Ada", "mobile"), new DAMClient(FILE, "Ada", "desktop")];
  for (const client of [phone, desktop]) client.updateStream({ manifestUrls: urls("b") });
  expect(phone.getStream()?.manifestUrl).toBe("/b/low.m3u8");
  expect(desktop.getStream()?.manifestUrl).toBe("/b/high.m3u8");
});

test("another asset starts paused at 0 and keeps nothing of the previous one", () => {
  const drmConfig = { hardwareDrm: false };
  const client = new DAMClient({
    ...FILE,
    action: "play",
    videoTime: 9,
    duration: 60,
    vttUrl: "v",
    drmConfig,
  });
  client.noteComplete();
  client.setHasAudio(false);
  client.updateStream({ assetId: "b", manifestUrls: urls("b"), videoTime: 5, drmConfig: undefined });
  expect(client.getDAMStreamData()).toEqual({
    ...FILE,
    assetId: "b",
    manifestUrls: urls("b"),
    action: "pause",
    videoTime: 0,
    updatedAt: expect.any(Number),
  });
  expect(client.getStream()?.hasAudio).toBe(true);
});

test("a channel is complete once its URL names the end of the window", () => {
  const window = (query: string) => ({ high: `/out/v1/a.m3u8?${query}`, low: "" });
  const client = new DAMClient({
    ...FILE,
    damType: "mediapackage",
    manifestUrls: window("start=1&append=2"),
  });
  expect(client.isVODMode).toBe(false);
  client.updateStream({ manifestUrls: window("start=1&end=2") });
  expect(client.isVODMode).toBe(true);
});

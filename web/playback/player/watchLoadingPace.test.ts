import { EventEmitter } from "node:events";
import type Hls from "hls.js";
import { expect, test } from "vitest";
import { watchLoadingPace } from "./watchLoadingPace";

test("a connection is too slow once three segments in a row load more slowly than they play", () => {
  const hls = new EventEmitter();
  const paces: boolean[] = [];
  watchLoadingPace(hls as unknown as Hls, (isTooSlow) => paces.push(isTooSlow));
  for (const loadMs of [2100, 2100, 500, 2100, 2100, 2100, 1900]) {
    const stats = { loading: { start: 10_000, end: 10_000 + loadMs } };
    hls.emit("hlsFragLoaded", "hlsFragLoaded", { frag: { type: "main", duration: 2, stats } });
  }
  expect(paces).toEqual([false, false, false, false, false, true, false]);
});

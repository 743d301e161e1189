import { expect, test } from "vitest";
import {
  cdnCacheResult,
  createDeliveryQos,
  noteFragmentLoaded,
  noteLibraryError,
  noteLicenseResponse,
  noteSeekEnd,
  noteSeekStart,
  noteStallStart,
  qosDeltaProps,
  qosSummaryProps,
  snapshotQos,
} from "./deliveryQos";

test("a summary describes the whole playback, and a sample what came after the last one", () => {
  const qos = createDeliveryQos(1000);
  const load = (loaded: number, loadMs: number, cache: string) => {
    const stats = { loaded, total: 0, loading: { start: 10, first: 30, end: 10 + loadMs } };
    noteFragmentLoaded(
      qos,
      stats,
      2,
      cdnCacheResult(new Response("", { headers: { "x-cache": cache } })),
      1400,
    );
  };
  const seek = (ms: number) => {
    noteSeekStart(qos, 0);
    noteSeekEnd(qos, ms);
  };
  load(500_000, 100, "RefreshHit from edge");
  for (const detail of ["fragLoadError", "fragGap"]) noteLibraryError(qos, detail);
  seek(31_000);
  const base = snapshotQos(qos);
  load(250_000, 400, "Miss from edge");
  noteLibraryError(qos, "bufferStalledError");
  seek(120);
  noteStallStart(qos, 5000);

  expect(qosDeltaProps(qos, base)).toEqual({
    fragments: 1,
    fragmentBytes: 250_000,
    fragmentLoadMsAvg: 400,
    fragmentTtfbMsAvg: 20,
    throughputKbps: 5000,
    mediaBitrateKbps: 1000,
    cacheHitPct: 0,
    seeks: 1,
    seekMsAvg: 120,
    errors: { bufferStalledError: 1 },
  });
  expect(qosSummaryProps(qos, 5700)).toMatchObject({
    firstFragmentMs: 400,
    throughputKbps: 12_000,
    cacheHitPct: 50,
    stallMs: 700,
    seeksAbandoned: 1,
    errorCount: 2,
    gapFragments: 1,
  });
});

test("licenses count as empty or failed, by at most eight servers", () => {
  const qos = createDeliveryQos();
  for (const server of "abcdefghia")
    noteLicenseResponse(qos, { status: 200, bytes: server === "a" ? 0 : 9, server });
  noteLicenseResponse(qos, { status: 0, bytes: 0 });
  const { drmLicenseServers, ...props } = qosSummaryProps(qos, 0);
  expect(drmLicenseServers).toEqual({ a: 2, b: 1, c: 1, d: 1, e: 1, f: 1, g: 1, h: 1 });
  expect(props).toMatchObject({
    drmLicenses: 11,
    drmLicenseEmpty: 2,
    drmLicenseFailed: 1,
    drmLicenseServer: "a",
  });
});

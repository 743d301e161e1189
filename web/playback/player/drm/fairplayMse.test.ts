// @vitest-environment jsdom
import type Hls from "hls.js";
import { expect, test, vi } from "vitest";
import { fairplayMseConfig } from "./fairplayMse";

const KID = "0123456789abcdef0123456789abcdef";

test("the key id of a FairPlay key URI reaches hls.js and the license request", () => {
  const { drmSystems, licenseXhrSetup } = fairplayMseConfig(
    { licenseUrl: "l", certificateUrl: "c" },
    { roomId: "7" },
  );
  const uri = `skd://ffffffff-ffff-ffff-ffff-ffffffffffff:${KID}`;
  const context = { keySystem: "com.apple.fps", decryptdata: { uri, keyId: null } } as never;
  const request = { open: vi.fn(), setRequestHeader: vi.fn() };
  drmSystems?.["com.apple.fps"]?.generateRequest?.call({} as Hls, "sinf", null, context);
  void licenseXhrSetup?.call({} as Hls, request as unknown as XMLHttpRequest, "", context, new Uint8Array());
  expect(request.open).toHaveBeenCalledWith(
    "POST",
    `/api/v1/drm/license?url=l&room=7&kid=${KID}&mse=1`,
    true,
  );
});

import { describe, expect, it } from "vitest";
import { getStreamBlockMessage, parsePresentationSwitchError } from "./streamBlockMessage";

it("gives the reason why a file can't be protected", () => {
  const body = (reason?: string) => getStreamBlockMessage("drm_unavailable_for_file", { reason }).body;
  expect(body("unsupported_codec")).toMatch(/video format/);
  expect(body("something_else")).toBe(body());
});

it("shows a general message for an unknown code", () => {
  for (const code of ["brand_new_refusal", "constructor"]) {
    expect(getStreamBlockMessage(code).title).toBe("Can't present right now");
  }
});

describe("a failed switch to another source", () => {
  const other = (body: string) => ({ title: "Couldn't change the presentation", body });
  it.each([
    ["The room is gone", other("The room is gone")],
    ["", null],
    [500, null],
    [null, null],
    [{}, null],
    [{ code: "not_org_member" }, null],
    [{ code: "not_org_member", error: "Not a member" }, other("Not a member")],
    [{ code: "forensic_stream_live", error: "409" }, getStreamBlockMessage("forensic_stream_live")],
    [
      { code: "drm_unavailable_for_file", reason: "unsupported_codec" },
      getStreamBlockMessage("drm_unavailable_for_file", { reason: "unsupported_codec" }),
    ],
  ])("%o", (error, message) => {
    expect(parsePresentationSwitchError(error)).toEqual(message);
  });
});

// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../../../api/errors";
import { meetingApi, type PermissionConfig } from "../../../api/meetingApi";
import { stubResizeObserver } from "../../../ui/testResizeObserver";
import { GlobalPermissionsModal } from "./GlobalPermissionsModal";

const ADMINS_ONLY: PermissionConfig = {
  pinAudience: ["admins"],
  drawAudience: ["admins"],
  presentAudience: ["admins"],
};

const buttons = () => [...document.querySelectorAll("button")];
const save = () => buttons().find(({ textContent }) => textContent === "Save");

let root: Root;
const open = () =>
  act(async () => root.render(<GlobalPermissionsModal open onOpenChange={() => {}} roomId="m" />));

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  stubResizeObserver();
  root = createRoot(document.createElement("div"));
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
});

test("nothing can be saved before the service has told what holds", async () => {
  vi.spyOn(meetingApi, "getParticipantPermissionConfig")
    .mockRejectedValueOnce(new ApiError("Network Error"))
    .mockResolvedValue({ ...ADMINS_ONLY, presentAudience: ["everyone"] });
  await open();
  expect(save()?.disabled).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(buttons().map(({ ariaLabel }) => ariaLabel)).toContain("Present: Everyone");
});

test("saving keeps what another admin has saved since the dialog opened", async () => {
  vi.spyOn(meetingApi, "getParticipantPermissionConfig")
    .mockResolvedValueOnce(ADMINS_ONLY)
    .mockResolvedValue({ ...ADMINS_ONLY, presentAudience: ["everyone"] });
  const update = vi.spyOn(meetingApi, "updateParticipantPermissionConfig").mockResolvedValue();
  await open();
  const draw = buttons().find(({ ariaLabel }) => ariaLabel?.startsWith("Draw"));
  await act(async () => draw?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true })));
  await act(async () => document.querySelector<HTMLElement>("[role=menuitemradio]")?.click());
  await act(async () => save()?.click());
  expect(update).toHaveBeenCalledWith("m", {
    pinAudience: ["admins"],
    drawAudience: ["everyone"],
    presentAudience: ["everyone"],
  });
});

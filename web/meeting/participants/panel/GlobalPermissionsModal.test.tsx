// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../../../api/errors";
import { meetingApi } from "../../../api/meetingApi";
import { GlobalPermissionsModal } from "./GlobalPermissionsModal";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("nothing can be saved before the service has told what holds", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(meetingApi, "getParticipantPermissionConfig")
    .mockRejectedValueOnce(new ApiError("Network Error"))
    .mockResolvedValue({ pinAudience: ["admins"], drawAudience: ["admins"], presentAudience: ["everyone"] });
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<GlobalPermissionsModal open onOpenChange={() => {}} roomId="m" />));
  const buttons = () => [...document.querySelectorAll("button")];
  const save = () => buttons().find(({ textContent }) => textContent === "Save");
  expect(save()?.disabled).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(buttons().map(({ ariaLabel }) => ariaLabel)).toContain("Present: Everyone");
  await act(async () => root.unmount());
});

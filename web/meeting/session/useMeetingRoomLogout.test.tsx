// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { meetingApi } from "../../api/meetingApi";
import "../../sources/presenting/detachedPipeline";
import { heldRoomAtom } from "../../stores/activityState";
import { ownBufferedScreenshareRoomIdAtom } from "../../stores/meetingRoomState";
import type { PipelineState } from "../../stores/presentation";
import { atom, sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { useMeetingRoomLogout } from "./useMeetingRoomLogout";

const logout = vi.hoisted(() => vi.fn(async () => {}));
vi.mock("../../account/useLogout", () => ({ useLogout: () => ({ logout, isLoading: false }) }));

let signOut: (() => Promise<void>) | undefined;
function Room() {
  signOut = useMeetingRoomLogout(() => {}).handleLogout;
  return null;
}

it("ends an own presentation before the sign-out, also while the service is silent, and no other device's", async () => {
  const release = vi.spyOn(meetingApi, "releasePublisherSeat").mockReturnValue(new Promise(() => {}));
  const stateAtom = atom<PipelineState>("live");
  const stop = vi.fn(async () => sharedStore.set(stateAtom, "idle"));
  streaming.addPipeline({
    name: "browser",
    stateAtom,
    select: async () => ({ success: true }),
    release() {},
    start: async () => {},
    stop,
  });
  // Joined from the service's list: this page holds no seat there.
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "buffered" });
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, "7");

  const root = createRoot(document.createElement("div"));
  root.render(<Room />);
  await vi.waitFor(() => expect(signOut).toBeDefined());
  void signOut?.();
  expect(stop).not.toHaveBeenCalled();
  void sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  await vi.waitFor(() => expect(logout).toHaveBeenCalledOnce());
  expect(stop).toHaveBeenCalledOnce();
  expect(release).not.toHaveBeenCalled();
  root.unmount();
});

// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { shareLifecycleAtom } from "../../publishing/whip/screenshareState";
import { disconnectWebSocket, getSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import type { SessionUser } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import ScreensharePopup from "./ScreensharePopup";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
vi.stubGlobal(
  "RTCPeerConnection",
  class {
    addTransceiver() {
      return { sender: { getParameters: () => ({ encodings: [] }), setParameters: async () => {} } };
    }
    close() {}
  },
);

it("lets something be picked only while the meeting can hear of it and no share starts", async () => {
  window.history.replaceState(null, "", "/screenshare-popup?meetingId=m1");
  vi.spyOn(authApi, "getMe").mockResolvedValue({ id: "iris" } as SessionUser);
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(<ScreensharePopup />);
  await vi.waitFor(() => expect(getSocket()).not.toBeNull());
  const pick = host.querySelector("button");
  expect(pick?.disabled).toBe(true);
  testSocket().open("1");
  await vi.waitFor(() => expect(pick?.disabled).toBe(false));
  sharedStore.set(shareLifecycleAtom, { status: "connecting" });
  await vi.waitFor(() => expect(pick?.disabled).toBe(true));
  sharedStore.set(shareLifecycleAtom, { status: "idle" });
  root.unmount();
  disconnectWebSocket();
});

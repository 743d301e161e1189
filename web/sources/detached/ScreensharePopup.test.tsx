// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { setTestShare } from "../../publishing/whip/testShare";
import { disconnectWebSocket, getSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import type { SessionUser } from "../../stores/identityState";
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
  const isPickLocked = () => host.querySelector("button")?.disabled;
  expect(isPickLocked()).toBe(true);
  testSocket().open("1");
  await vi.waitFor(() => expect(isPickLocked()).toBe(false));
  setTestShare("starting");
  await vi.waitFor(() => expect(isPickLocked()).toBe(true));
  setTestShare();
  root.unmount();
  disconnectWebSocket();
});

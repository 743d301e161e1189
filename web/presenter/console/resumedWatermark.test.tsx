// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { useTextWatermark } from "../../sources/security/useTextWatermark";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { setWatermark } from "../../streaming/setWatermark";
import { setPublisherRoomId } from "../../streaming/store/presentationSetters";
import { useResumePresentation } from "./useResumePresentation";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

vi.hoisted(() => {
  window.desktopAPI = {} as DesktopApi;
  const stored = { roomId: "1", sources: [{ streamType: "dam", assetId: "film" }], connections: ["c0"] };
  localStorage.setItem("publisher-seat", JSON.stringify(stored));
});

let form: ReturnType<typeof useTextWatermark>;

function Console() {
  useResumePresentation();
  form = useTextWatermark();
  return null;
}

afterEach(() => void vi.unstubAllGlobals());

it("shows the watermark that viewers still see after a reload, and an edit leaves it in its place", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  setPublisherRoomId("1");
  setWatermark("For Ann", 0.08, 0.12, "large");
  // The reload.
  setPublisherRoomId(null);
  setWatermark("", 0.5, 0.85, "small");

  sharedStore.set(userCell, { id: "me", email: "" });
  connectWebSocket("me");
  await act(async () => createRoot(document.createElement("div")).render(<Console />));
  testSocket().open("c1");
  const damMetadata = { assetId: "film", damType: "box" };
  const streams = [{ roomId: "1", userId: "me", streamType: "dam", damMetadata }];
  await act(async () => void testSocket().emit("streams-sync", { type: "full", streams }));

  expect(form).toMatchObject({ isOn: true, text: "For Ann", placement: { key: "tl" }, size: "large" });
});

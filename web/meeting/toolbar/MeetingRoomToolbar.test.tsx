// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { expect, it, vi } from "vitest";
import { meetingRoleAtom } from "../../stores/meetingRoomState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import type { DrawingControls } from "../annotations/useDrawingControls";
import { createPlaybackRequestStore } from "../controlRequests/playbackRequestStore";
import { MeetingRoomToolbar } from "./MeetingRoomToolbar";

it("points only admins to a playback request", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const request = { requestId: "r1", roomId: "71", userId: "tess", userName: "Tess", at: 0 };
  createPlaybackRequestStore().addRequest(request);
  sharedStore.set(meetingRoleAtom, "admin");
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <MemoryRouter>
          <MeetingRoomToolbar
            meetingId="m"
            showOverlay
            canAskForPlaybackControl={false}
            playbackRequestState="idle"
            onDecidePlaybackRequest={() => {}}
            drawing={{ canDraw: false, isDrawing: false } as DrawingControls}
            activePanel={null}
            setActivePanel={() => {}}
            setMenuOpen={() => {}}
            onLogout={() => {}}
            activeClient={null}
            videoPlayerRef={{ current: null }}
            lacksPlaybackControl={false}
          />
        </MemoryRouter>
      </QueryClientProvider>,
    ),
  );
  const label = () => host.querySelector("[title='View participants']")?.ariaLabel;
  expect(label()).toBe("View participants, playback control requested");
  act(() => sharedStore.set(meetingRoleAtom, "viewer"));
  expect(label()).toBe("View participants");
  act(() => root.unmount());
});

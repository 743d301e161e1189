// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { afterEach, expect, it, vi } from "vitest";
import { DAMClient } from "../../playback/sync/damClient";
import { userCell } from "../../stores/identityState";
import { meetingRoleAtom } from "../../stores/meetingRoomState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { mutedAtom, muteUntilGesture } from "../../stores/viewerSound";
import type { SourceType } from "../../stores/vocabulary";
import type { DrawingControls } from "../annotations/useDrawingControls";
import { createPlaybackRequestStore } from "../controlRequests/playbackRequestStore";
import type { RoomClient } from "../stage/stageSource";
import { NO_STREAMS, withVideoRoom } from "../streams/streamList";
import { changeStreamList } from "../streams/streamsState";
import { MeetingRoomToolbar } from "./MeetingRoomToolbar";

const roots: Root[] = [];
afterEach(() => act(() => roots.splice(0).map((root) => root.unmount())));

function renderToolbar(activeClient: RoomClient | null = null): HTMLElement {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  roots.push(root);
  act(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <MemoryRouter>
          <MeetingRoomToolbar
            meetingId="m"
            showOverlay
            playbackRequestState="idle"
            onDecidePlaybackRequest={() => {}}
            drawing={{ canDraw: false, isDrawing: false, stroke: {} } as DrawingControls}
            activePanel={null}
            setActivePanel={() => {}}
            setIsDropdownOpen={() => {}}
            onLogout={() => {}}
            activeClient={activeClient}
            videoPlayerRef={{ current: null }}
          />
        </MemoryRouter>
      </QueryClientProvider>,
    ),
  );
  return host;
}

it("points only admins to a playback request", () => {
  const request = { requestId: "r1", roomId: "71", userId: "tess", userName: "Tess", at: 0 };
  createPlaybackRequestStore().addRequest(request);
  sharedStore.set(meetingRoleAtom, "admin");
  const host = renderToolbar();
  const label = () => host.querySelector("[title='View participants']")?.ariaLabel;
  expect(label()).toBe("View participants, playback control requested");
  act(() => sharedStore.set(meetingRoleAtom, "viewer"));
  expect(label()).toBe("View participants");
});

it("lets a muted viewer turn the sound on during a silent film, before the next one begins", () => {
  sharedStore.set(userCell, { id: "noel", email: "" });
  sharedStore.set(mutedAtom, true);
  const client = new DAMClient({ roomId: "71" });
  client.setHasAudio(false);
  const host = renderToolbar(client);
  const press = (name: string) =>
    act(() => host.querySelector<HTMLButtonElement>(`[aria-label^='${name}']`)?.click());
  press("Unmute");
  expect(sharedStore.get(mutedAtom)).toBe(false);
  // Nothing was heard, so the loudspeaker still has to point to the next film's sound.
  press("Mute");
  act(() => client.setHasAudio(true));
  expect(host.querySelector("[data-stays] [aria-label='Unmute']")).not.toBeNull();
});

const refuseSound = () => muteUntilGesture(document.createElement("video"));

it.each<[string, boolean, { own?: SourceType; hasHeard?: true; isSilent?: true; happens?: () => void }]>([
  ["nothing was heard yet", true, {}],
  ["the film has no sound", false, { isSilent: true }],
  ["the viewer has muted it", false, { hasHeard: true, happens: () => sharedStore.set(mutedAtom, true) }],
  ["the browser refuses the next film's sound", true, { hasHeard: true, happens: refuseSound }],
  ["it is one's own film", true, { own: "file" }],
  ["it is one's own window", false, { own: "window" }],
])(
  "keeps the loudspeaker on the picture or not: %s",
  (_when, isKept, { own, hasHeard, isSilent, happens }) => {
    const stream = { roomId: "71", userId: "tess", userName: "Tess", streamType: "webrtc" } as const;
    sharedStore.set(userCell, { id: own ? "tess" : "noel", email: "" });
    const list = { ...NO_STREAMS, isLoading: false, streams: [stream] };
    changeStreamList(() => withVideoRoom(list, { ...stream, sourceType: own }));
    sharedStore.set(mutedAtom, !hasHeard);
    const client = new DAMClient({ roomId: "71" });
    client.setHasAudio(!isSilent);
    const host = renderToolbar(client);
    if (happens) act(happens);
    expect(host.querySelector("[data-stays] [aria-label='Unmute']") !== null).toBe(isKept);
  },
);

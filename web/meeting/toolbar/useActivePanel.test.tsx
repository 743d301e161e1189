// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { workspacesApi } from "../../api/workspacesApi";
import { meetingPermissionsAtom, NO_MEETING_PERMISSIONS } from "../../stores/meetingRoomState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { useActivePanel } from "./useActivePanel";

let panels: ReturnType<typeof useActivePanel>;
function Probe() {
  panels = useActivePanel();
  return null;
}

it("closes the panel for presenting with the permission, and doesn't open it again with that", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(workspacesApi, "listWorkspaces").mockReturnValue(new Promise(() => {}));
  const allow = (canPresent: boolean) =>
    act(() => sharedStore.set(meetingPermissionsAtom, { ...NO_MEETING_PERMISSIONS, canPresent }));
  allow(true);
  const root = createRoot(document.createElement("div"));
  act(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <Probe />
      </QueryClientProvider>,
    ),
  );
  act(() => panels.setActivePanel("files"));
  expect(panels.activePanel).toBe("files");
  allow(false);
  expect(panels.activePanel).toBeNull();
  allow(true);
  expect(panels.activePanel).toBeNull();
  act(() => root.unmount());
  queryClient.clear();
});

// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { meetingApi } from "../../../api/meetingApi";
import { stubResizeObserver } from "../../../ui/testResizeObserver";
import { ParticipantPermissionsPopover } from "./ParticipantPermissionsPopover";
import { participantRow } from "./panelRules";

const ADMIN = { permissionRole: "admin", canPresent: true, canPinStream: true, canDraw: true };
const VIEWER = { permissionRole: "viewer", canPresent: false, canPinStream: true, canDraw: false };

it("shows what a former admin may still do", async () => {
  stubResizeObserver();
  let held = ADMIN;
  vi.spyOn(meetingApi, "getParticipantPermissions").mockImplementation(async () => held);
  vi.spyOn(meetingApi, "updateSingleParticipantPermissions").mockImplementation(async () => {
    held = VIEWER;
  });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(
    <ParticipantPermissionsPopover
      open
      onOpenChange={() => {}}
      meetingId="m1"
      participant={participantRow({ id: "mara", name: "Mara", ...ADMIN })}
    >
      <button type="button">Permissions of Mara</button>
    </ParticipantPermissionsPopover>,
  );
  const admin = await vi.waitUntil(() => document.querySelector<HTMLElement>("[role=switch]:enabled"));
  admin.click();
  const areOn = () =>
    [...document.querySelectorAll("[role=switch]")].map(
      (toggle) => `${toggle.textContent} ${toggle.getAttribute("aria-checked")}`,
    );
  await vi.waitFor(() => expect(areOn()).toEqual(["Admin false", "Present false", "Pin true", "Draw false"]));
  root.unmount();
});

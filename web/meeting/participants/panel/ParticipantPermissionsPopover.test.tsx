// @vitest-environment jsdom
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ParticipantPermissions } from "../../../api/meetingApi";
import { meetingApi } from "../../../api/meetingApi";
import { sharedStore } from "../../../stores/sharedStore";
import { dialogRegistryAtom } from "../../../ui/dialogs";
import { stubResizeObserver } from "../../../ui/testResizeObserver";
import { type ParticipantRecord, participantsStore } from "../participantsState";
import { ParticipantPermissionsPopover } from "./ParticipantPermissionsPopover";
import { participantRow } from "./panelRules";

const ADMIN = { permissionRole: "admin", canPresent: true, canPinStream: true, canDraw: true };
const VIEWER = { permissionRole: "viewer", canPresent: false, canPinStream: true, canDraw: false };

let root: Root;
let held: ParticipantPermissions;
/** What a response from the service waits for. */
let answered: Promise<unknown>;

const toggles = () => [...document.querySelectorAll<HTMLButtonElement>("[role=switch]")];
const press = (label: string) =>
  vi
    .waitUntil(() => toggles().find((one) => one.textContent === label && !one.disabled))
    .then((one) => one.click());
const areOn = () => toggles().map((one) => `${one.textContent} ${one.getAttribute("aria-checked")}`);

beforeEach(() => {
  stubResizeObserver();
  held = ADMIN;
  answered = Promise.resolve();
  vi.spyOn(meetingApi, "getParticipantPermissions").mockImplementation(async () => {
    const current = held;
    await answered;
    return current;
  });
  vi.spyOn(meetingApi, "updateSingleParticipantPermissions").mockImplementation(
    async (_meeting, _id, patch) => {
      held = { ...(patch.permissionRole ? VIEWER : held), ...patch };
    },
  );
  root = createRoot(document.body.appendChild(document.createElement("div")));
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
});
afterEach(() => root.unmount());

it("shows what a former admin may still do", async () => {
  await press("Admin");
  await vi.waitFor(() => expect(areOn()).toEqual(["Admin false", "Present false", "Pin true", "Draw false"]));
});

it("keeps a permission that is switched while a former admin's are still read", async () => {
  await press("Admin");
  let answer = () => {};
  answered = new Promise<void>((resolve) => (answer = resolve));
  await vi.waitFor(() => expect(meetingApi.getParticipantPermissions).toHaveBeenCalledTimes(2));
  await press("Pin");
  await vi.waitFor(() => expect(held.canPinStream).toBe(false));
  answer();
  await vi.waitFor(() =>
    expect(areOn()).toEqual(["Admin false", "Present false", "Pin false", "Draw false"]),
  );
});

it("leaves the presentation of a former admin alone, and asks before taking the right to present", async () => {
  participantsStore.addPublisher({ id: "mara", name: "Mara" } as ParticipantRecord);
  await press("Admin");
  const update = vi.mocked(meetingApi.updateSingleParticipantPermissions);
  await vi.waitFor(() =>
    expect(update).toHaveBeenLastCalledWith("m1", "mara", { permissionRole: "viewer", canPresent: true }),
  );
  held = { ...VIEWER, canPresent: true };
  await press("Present");
  const question = await vi.waitUntil(() => sharedStore.get(dialogRegistryAtom).confirm);
  expect(question.body).toBe("This ends Mara's presentation.");
  expect(update).toHaveBeenCalledOnce();
  void question.onConfirm();
  await vi.waitFor(() => expect(update).toHaveBeenLastCalledWith("m1", "mara", { canPresent: false }));
  participantsStore.clearPublishers();
});

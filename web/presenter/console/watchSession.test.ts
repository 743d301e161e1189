// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { apiClient } from "../../api/client";
import { testRefusal } from "../../api/testRefusal";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { resumableUploadsAtom, uploadOutageAtom } from "../../stores/uploadQueueState";
import { DialogKind, dialogRegistryAtom, dialogs } from "../../ui/dialogs";
import { hasSessionEndedAtom, watchSession } from "./watchSession";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

let isSignedIn = false;
apiClient.adapter = async (request) => {
  if (!isSignedIn) throw testRefusal(401);
  return { status: 200, headers: {}, data: { id: "iris" }, request };
};

const question = () => sharedStore.get(dialogRegistryAtom).confirm?.title;
async function refuse() {
  testSocket().emit("connect_error", new Error("unauthorized"));
  await vi.advanceTimersByTimeAsync(0);
}

let stop = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "info").mockImplementation(() => {});
  isSignedIn = false;
  connectWebSocket("iris");
  stop = watchSession();
});
afterEach(() => {
  stop();
  disconnectWebSocket();
  dialogs.close(DialogKind.Confirm);
  vi.useRealTimers();
});

test("a session that has ended is told once, until the next connection", async () => {
  await refuse();
  expect(question()).toBe("You have been signed out");
  dialogs.close(DialogKind.Confirm);
  await refuse();
  expect(question()).toBeUndefined();

  testSocket().open("1");
  await refuse();
  expect(question()).toBe("You have been signed out");
});

test("a node that only refuses the connection asks nobody to sign in", async () => {
  isSignedIn = true;
  await refuse();
  expect(question()).toBeUndefined();
});

test("the question waits for the end of a presentation and of another question", async () => {
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
  await refuse();
  expect([question(), sharedStore.get(hasSessionEndedAtom)]).toEqual([undefined, true]);
  sharedStore.set(heldRoomAtom, null);

  dialogs.open(DialogKind.Confirm, { title: "Remove it?", body: "", onConfirm() {} });
  await refuse();
  expect(question()).toBe("Remove it?");
  dialogs.close(DialogKind.Confirm);

  await refuse();
  expect(question()).toBe("You have been signed out");
});

test("an upload that lost the session asks, and again when its row is pressed", async () => {
  const localFilePath = "/films/cut.mp4";
  const [added] = uploadQueue.addFilesToQueue([new File(["film"], "cut.mp4")], localFilePath);
  sharedStore.set(resumableUploadsAtom, new Set([added?.id ?? ""]));
  const settle = () => vi.advanceTimersByTimeAsync(0);
  sharedStore.set(uploadOutageAtom, "session");
  await settle();
  expect(question()).toBe("You have been signed out");
  dialogs.close(DialogKind.Confirm);
  await settle();
  expect(question()).toBeUndefined();

  uploadQueue.press(added?.id ?? "");
  await settle();
  expect(question()).toBe("You have been signed out");
  sharedStore.set(uploadOutageAtom, null);
  uploadQueue.clearQueue();
});

// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { apiClient, provideSessionProbe } from "../api/client";
import { testRefusal } from "../api/testRefusal";
import { heldRoomAtom } from "../stores/activityState";
import { sharedStore } from "../stores/sharedStore";
import { probeSession } from "./sessionProbe";

provideSessionProbe(() => void probeSession());
let isSignedIn = true;
const probe = vi.fn();
apiClient.adapter = async (request) => {
  if (request.path !== "/users/me") throw testRefusal(401);
  probe();
  if (!isSignedIn) throw testRefusal(401);
  return { status: 200, headers: {}, data: { id: "iris" }, request };
};

async function refuse(count: number): Promise<number> {
  probe.mockClear();
  await Promise.allSettled(Array.from({ length: count }, () => apiClient.get("/workspaces")));
  await new Promise((resolve) => setTimeout(resolve));
  return probe.mock.calls.length;
}

test("many refusals at the same time are one reason to check the session", async () => {
  expect(await refuse(10)).toBe(1);
  expect(await refuse(1)).toBe(1);
});

test("a session that ends leaves a presentation alone", async () => {
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
  isSignedIn = false;
  expect(await refuse(1)).toBe(1);
  // The page would ask no more once it is on its way to the sign-in page.
  expect(await refuse(1)).toBe(1);
  sharedStore.set(heldRoomAtom, null);
});

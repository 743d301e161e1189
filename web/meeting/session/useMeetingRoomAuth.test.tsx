// @vitest-environment jsdom
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { beforeEach, expect, it, vi } from "vitest";
import { authActions, GUEST_INFO_KEY } from "../../account/useAuthActions";
import { authApi } from "../../api/authApi";
import { tabStorage } from "../../platform/browserStorage";
import type { SessionUser } from "../../stores/identityState";
import { guestUserAtom, userAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { useMeetingRoomAuth } from "./useMeetingRoomAuth";

const IRIS = { id: "iris" } as SessionUser;
const NOEL = { id: "noel" } as SessionUser;

function Arrival() {
  return useMeetingRoomAuth().isLoading ? "arriving" : "here";
}

async function arrive(): Promise<void> {
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(
    <StrictMode>
      <MemoryRouter>
        <Arrival />
      </MemoryRouter>
    </StrictMode>,
  );
  await vi.waitFor(() => expect(host.textContent).toBe("here"));
  root.unmount();
}

beforeEach(() => authActions.clearAllAuth());

it.each([
  ["nobody is signed in", null, IRIS, undefined],
  ["its reader is", IRIS, IRIS, undefined],
  ["somebody else is, who then stays and is asked", NOEL, NOEL, "Switch account?"],
])("a link with a sign-in code, in a browser where %s", async (_where, before, after, question) => {
  let session: SessionUser | null = before;
  vi.spyOn(authApi, "getMe").mockImplementation(
    async () => session ?? Promise.reject(new Error("Unauthorized")),
  );
  vi.spyOn(authApi, "exchangeAuthCode").mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 10));
    session = IRIS;
    return {};
  });
  window.location.hash = "#authCode=one&userId=iris&rest=two";
  await arrive();
  expect(sharedStore.get(userAtom)).toEqual(after);
  expect(window.location.hash).toBe("#rest=two");
  expect(sharedStore.get(dialogRegistryAtom).confirm?.title).toBe(question);
});

it("the tab's guest comes back when the service answers without a user", async () => {
  vi.spyOn(authApi, "getMe").mockResolvedValue({} as SessionUser);
  vi.spyOn(authApi, "loginAsGuest").mockResolvedValue({});
  tabStorage.write(GUEST_INFO_KEY, JSON.stringify({ id: "guest_1", name: "Kim" }));
  await arrive();
  expect(sharedStore.get(guestUserAtom)?.id).toBe("guest_1");
});

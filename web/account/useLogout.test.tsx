// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { expect, it, vi } from "vitest";
import { authApi } from "../api/authApi";
import { meetingApi } from "../api/meetingApi";
import { rememberOrganizations } from "../stores/renamedWorkspaces";
import { providePresentationEnd } from "../stores/signOutCleaners";
import { isSignOutUnsent } from "../stores/unsentSignOut";
import { useLogout } from "./useLogout";

let logout: () => Promise<void>;
function Menu() {
  logout = useLogout().logout;
  return "menu";
}

async function signOut(): Promise<void> {
  vi.spyOn(authApi, "logout").mockResolvedValue();
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(
    <MemoryRouter>
      <Menu />
    </MemoryRouter>,
  );
  await vi.waitFor(() => expect(host.textContent).toBe("menu"));
  await logout();
  root.unmount();
}

it("also forgets the person's workspaces, and open folders of panels that this page has not loaded", async () => {
  rememberOrganizations([{ slug: "acme", organization: { id: "org_acme" } }]);
  localStorage.setItem("dam-nav-state-box", "{}");
  await signOut();
  rememberOrganizations([]);
  expect(JSON.stringify(localStorage)).not.toMatch(/acme|dam-nav/);
});

it("ends a room at the service only if this page has just freed its seat", async () => {
  const disconnect = vi.spyOn(meetingApi, "disconnect").mockResolvedValue();
  sessionStorage.setItem("publisher-room-id", "5");
  await signOut();
  expect(disconnect, "it may be that of another device by now").not.toHaveBeenCalled();
  providePresentationEnd(async () => "5");
  await signOut();
  expect(disconnect).toHaveBeenCalledWith("5", expect.anything());
});

it("remembers the sign-out while the service is still busy with the room", async () => {
  const isRemembered: boolean[] = [];
  vi.spyOn(meetingApi, "disconnect").mockImplementation(async () => {
    isRemembered.push(isSignOutUnsent());
  });
  providePresentationEnd(async () => "5");
  await signOut();
  expect([...isRemembered, isSignOutUnsent()], "the page can be closed meanwhile").toEqual([true, false]);
});

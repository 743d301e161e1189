// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { expect, it, vi } from "vitest";
import { authApi } from "../api/authApi";
import { useLogout } from "./useLogout";

let logout: () => Promise<void>;
function Menu() {
  logout = useLogout().logout;
  return "menu";
}

it("also forgets the open folders of cloud storage panels that this page has not loaded", async () => {
  vi.spyOn(authApi, "logout").mockResolvedValue();
  localStorage.setItem("dam-nav-state-box", "{}");
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(
    <MemoryRouter>
      <Menu />
    </MemoryRouter>,
  );
  await vi.waitFor(() => expect(host.textContent).toBe("menu"));
  await logout();
  expect(localStorage.getItem("dam-nav-state-box")).toBeNull();
  root.unmount();
});

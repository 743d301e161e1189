// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { createMemoryRouter, RouterProvider } from "react-router";
import { expect, it, vi } from "vitest";
import { EmailCodeFlow } from "./EmailCodeFlow";

const signInWithEmailCode = vi.hoisted(() => vi.fn(async () => "/home"));
vi.mock("./emailSignIn", async (load) => ({
  ...(await load<typeof import("./emailSignIn")>()),
  signInWithEmailCode,
}));

it("takes the digits of all scripts, and leaves no sign-in page behind, to which the browser's Back would lead", async () => {
  const flow = <EmailCodeFlow initialEmail="ada@acme.example" onBack={vi.fn()} />;
  const router = createMemoryRouter(
    [
      { path: "/login", element: flow },
      { path: "*", element: null },
    ],
    { initialEntries: ["/mail", "/login"] },
  );
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(<RouterProvider router={router} />);
  const box = await vi.waitUntil(() => page.querySelector("input"));
  box.value = "1２３٤٥६";
  box.dispatchEvent(new Event("input", { bubbles: true }));
  await vi.waitFor(() => expect(router.state.location.pathname).toBe("/home"));
  expect(signInWithEmailCode).toHaveBeenCalledWith("ada@acme.example", "123456");
  await router.navigate(-1);
  expect(router.state.location.pathname).toBe("/mail");
  root.unmount();
});

// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { authApi, type SsoLookup } from "../api/authApi";
import { EmailSignInForm } from "./EmailSignInForm";

it("leads nowhere once the user has chosen another way in, for instance as a guest", async () => {
  let answer: (lookup: SsoLookup) => void = () => {};
  const resolveSso = vi
    .spyOn(authApi, "resolveSso")
    .mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const onSso = vi.fn();
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(<EmailSignInForm initialEmail="ada@acme.example" onSso={onSso} onOtpSent={vi.fn()} />);
  (await vi.waitUntil(() => page.querySelector("form"))).requestSubmit();
  expect(resolveSso).toHaveBeenCalledOnce();

  root.unmount();
  answer({ method: "sso", connection: "acme-sso" });
  await new Promise((resolve) => setTimeout(resolve));
  expect(onSso).not.toHaveBeenCalled();
});

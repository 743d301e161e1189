// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { Dialog, DialogContent, DialogTitle } from "./Dialog";

function Page({ isOpen, hasMenu }: { isOpen: boolean; hasMenu: boolean }) {
  return (
    <>
      <button type="button" id="account">
        Account
      </button>
      {hasMenu && (
        <div role="menu" aria-labelledby="account">
          <button type="button" role="menuitem">
            Settings
          </button>
        </div>
      )}
      <Dialog open={isOpen}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Settings</DialogTitle>
        </DialogContent>
      </Dialog>
    </>
  );
}

it("gives the focus back to the button of the menu that opened it", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const show = (isOpen: boolean, hasMenu: boolean) =>
    act(async () => root.render(<Page isOpen={isOpen} hasMenu={hasMenu} />));
  await show(false, true);
  host.querySelector<HTMLElement>("[role=menuitem]")?.focus();
  // The menu fades out while the dialog opens.
  await show(true, true);
  expect(document.activeElement?.closest("[role=dialog]")).not.toBeNull();
  await show(true, false);
  await show(false, false);
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  expect(document.activeElement?.id).toBe("account");
  await act(async () => root.unmount());
});

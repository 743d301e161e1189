// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { PortalDialog } from "./PortalDialog";

it.each([true, false])("a press outside closes the dialog unless it's filled in: %s", async (isFilled) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const onClose = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const settle = () => act(() => new Promise((resolve) => setTimeout(resolve)));
  await act(async () =>
    root.render(
      <PortalDialog title="Connect" isFilled={isFilled} onClose={onClose}>
        {null}
      </PortalDialog>,
    ),
  );
  await settle();
  document.body.dispatchEvent(new MouseEvent("pointerdown", { bubbles: true }));
  document.body.click();
  await settle();
  expect(onClose).toHaveBeenCalledTimes(isFilled ? 0 : 1);
  await act(async () => root.unmount());
});

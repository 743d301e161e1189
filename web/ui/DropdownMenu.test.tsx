// @vitest-environment jsdom
import { DropdownMenu as Menu } from "radix-ui";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { DropdownMenu, DropdownMenuItem, DropdownMenuTrigger } from "./DropdownMenu";
import { stubResizeObserver } from "./testResizeObserver";

it("chooses an item once for a double click, whose second click comes while the menu fades out", async () => {
  stubResizeObserver();
  const onSelect = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(
    <DropdownMenu defaultOpen>
      <DropdownMenuTrigger>Actions</DropdownMenuTrigger>
      {/* Stays when it is closed, as during its animation. */}
      <Menu.Content forceMount>
        <DropdownMenuItem onSelect={onSelect}>Remove</DropdownMenuItem>
      </Menu.Content>
    </DropdownMenu>,
  );
  const item = await vi.waitUntil(() => document.querySelector<HTMLElement>("[role=menuitem]"));
  item.click();
  await vi.waitUntil(() => document.querySelector("[role=menu][data-state=closed]"));
  item.click();
  expect(onSelect).toHaveBeenCalledOnce();
  root.unmount();
});

// @vitest-environment jsdom
import { DropdownMenu as Menu } from "radix-ui";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from "./DropdownMenu";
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

const menu = () => document.querySelector("[role=menu]");

async function renderMenu() {
  stubResizeObserver();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <>
        <DropdownMenu>
          <DropdownMenuTrigger>Account</DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuItem>Settings</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <input />
      </>,
    ),
  );
  const trigger = host.querySelector("button") as HTMLButtonElement;
  const pointerDown = (pointerType: string) =>
    act(async () => {
      trigger.dispatchEvent(
        new PointerEvent("pointerdown", { pointerType, bubbles: true, cancelable: true }),
      );
    });
  return { host, trigger, pointerDown, end: () => act(async () => root.unmount()) };
}

it("opens with a finger's tap, and not under one that scrolls", async () => {
  const { trigger, pointerDown, end } = await renderMenu();
  await pointerDown("touch");
  expect(menu()).toBeNull();
  await act(async () => trigger.click());
  expect(menu()).not.toBeNull();
  await pointerDown("touch");
  await act(async () => trigger.click());
  expect(menu(), "the next tap closes it").toBeNull();
  await end();
});

it.each([
  ["leaves the focus to what has taken it while the menu faded out", true],
  ["gives the focus back to its button otherwise", false],
])("%s", async (_rule, isTaken) => {
  const style = window.getComputedStyle.bind(window);
  vi.spyOn(window, "getComputedStyle").mockImplementation((element) =>
    // Radix keeps the object, and reads it again when the menu closes.
    Object.defineProperty(style(element), "animationName", {
      get: () => element.getAttribute("data-state") ?? "none",
    }),
  );
  vi.stubGlobal("CSS", { escape: (text: string) => text });
  const { host, trigger, pointerDown, end } = await renderMenu();
  await pointerDown("mouse");
  await act(async () => document.querySelector<HTMLElement>("[role=menuitem]")?.click());
  expect(menu()?.getAttribute("data-state")).toBe("closed");
  const field = host.querySelector("input");
  if (isTaken) field?.focus();
  await act(async () => {
    menu()?.dispatchEvent(Object.assign(new Event("animationend"), { animationName: "closed" }));
  });
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  expect(menu()).toBeNull();
  expect(document.activeElement).toBe(isTaken ? field : trigger);
  await end();
  vi.restoreAllMocks();
});

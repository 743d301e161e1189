// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { ConnectionStatus } from "../stores/vocabulary";
import { PresentButton } from "./PresentButton";
import { type PresentButtonInput, presentButtonLabel } from "./presentButtonState";

const IDLE: PresentButtonInput = {
  janusState: ConnectionStatus.Disconnected,
  isStreaming: false,
  isLoading: false,
  loadingDirection: null,
  isOffline: false,
};

describe("the label", () => {
  it.each<[Partial<PresentButtonInput>, string]>([
    [{}, "Start presenting"],
    [{ isStreaming: true }, "Stop presenting"],
    [{ janusState: ConnectionStatus.Publishing }, "Stop presenting"],
    [{ janusState: ConnectionStatus.Connected }, "Starting..."],
    [{ isLoading: true }, "Starting..."],
    [{ isLoading: true, isStreaming: true }, "Stopping..."],
    [{ isLoading: true, janusState: ConnectionStatus.Connecting }, "Stopping..."],
    [{ isLoading: true, isStreaming: true, loadingDirection: "switching" }, "Switching..."],
    [{ isOffline: true, isLoading: true, loadingDirection: "stopping" }, "Connecting..."],
  ])("%o reads %s", (change, label) => {
    expect(presentButtonLabel({ ...IDLE, ...change }, false)).toBe(label);
  });
});

it("takes a double-click once, and lets whoever goes on clicking stop, but not start again", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const onClick = vi.fn();
  document.body.append(host);
  const press = (isStreaming: boolean, event: Event) => {
    act(() => root.render(<PresentButton {...IDLE} isStreaming={isStreaming} onClick={onClick} />));
    host.querySelector("button")?.dispatchEvent(event);
    return onClick.mock.calls.splice(0).length;
  };
  const click = (detail: number) => new MouseEvent("click", { bubbles: true, detail });
  expect([press(false, click(1)), press(true, click(2)), press(true, click(3))]).toEqual([1, 0, 1]);
  expect(press(false, click(4)), "the presentation has just been stopped").toBe(0);
  expect(press(false, click(0)), "a key").toBe(1);
  const held = new KeyboardEvent("keydown", { key: "Enter", repeat: true, bubbles: true, cancelable: true });
  press(true, held);
  expect(held.defaultPrevented).toBe(true);
  act(() => root.unmount());
  host.remove();
  vi.unstubAllGlobals();
});

it("stops the wrong source also while the next one is on its way", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const switching = { ...IDLE, isStreaming: true, isLoading: true, loadingDirection: "switching" } as const;
  act(() => root.render(<PresentButton {...switching} isSwitching />));
  const button = host.querySelector("button");
  expect([button?.textContent, button?.disabled]).toEqual(["Stop presenting", false]);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

describe("the label of a very short stop", () => {
  let root: Root;
  const host = document.createElement("div");
  const button = () => host.querySelector("button") as HTMLButtonElement;
  const show = (change: Partial<PresentButtonInput>) =>
    act(() => root.render(<PresentButton {...IDLE} {...change} />));

  beforeEach(() => {
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
    vi.useFakeTimers();
    root = createRoot(host);
  });
  afterEach(() => {
    act(() => root.unmount());
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  it("stays readable for 600 ms", () => {
    show({ isLoading: true, loadingDirection: "stopping" });
    vi.advanceTimersByTime(200);
    show({});
    expect(button().textContent).toBe("Stopping...");
    act(() => vi.advanceTimersByTime(399));
    expect(button().disabled).toBe(true);
    act(() => vi.advanceTimersByTime(1));
    expect([button().textContent, button().disabled]).toEqual(["Start presenting", false]);
  });

  it("gives way to a new start", () => {
    show({ isLoading: true, loadingDirection: "stopping" });
    show({ isLoading: true, loadingDirection: "starting" });
    expect(button().textContent).toBe("Starting...");
  });

  it("changes at once when the stop took longer than 600 ms", () => {
    show({ isLoading: true, loadingDirection: "stopping" });
    vi.advanceTimersByTime(600);
    show({});
    expect(button().textContent).toBe("Start presenting");
  });
});

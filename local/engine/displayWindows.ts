import { spawnSync } from "node:child_process";
import type { EngineWindow } from "../../src/main/modules/native/nativeEngine";
import type { Size } from "./picture";

export interface DisplayWindow extends Size {
  title: string;
  isMinimized: boolean;
}

const ASK_TIMEOUT_MS = 2_000;

function ask(program: string, args: string[]): string {
  if (!process.env.DISPLAY) return "";
  return spawnSync(program, args, { timeout: ASK_TIMEOUT_MS, encoding: "utf8" }).stdout ?? "";
}

/** The whole display when no window is named; undefined when there is no such window, or no display. */
export function describeWindow(windowId?: number): DisplayWindow | undefined {
  const text = ask("xwininfo", windowId === undefined ? ["-root"] : ["-id", String(windowId)]);
  const number = (name: string) => Number(new RegExp(`${name}: (\\d+)`).exec(text)?.[1] ?? 0);
  const width = number("Width");
  const height = number("Height");
  if (!width || !height) return undefined;
  return {
    width,
    height,
    title: /Window id: \S+ "(.*)"$/m.exec(text)?.[1] ?? "",
    isMinimized: /Map State: (?!IsViewable)/.test(text),
  };
}

/** A window manager lists its windows; without one, every window stands directly on the display. */
export function listDisplayWindows(): EngineWindow[] {
  const managed = ask("xprop", ["-root", "_NET_CLIENT_LIST"]).match(/0x[0-9a-f]+/g);
  const ids = managed ?? ask("xwininfo", ["-root", "-children"]).match(/^\s+0x[0-9a-f]+(?= ")/gm) ?? [];
  return ids.flatMap((id) => {
    const windowId = Number(id.trim());
    const window = describeWindow(windowId);
    if (!window?.title || window.isMinimized) return [];
    const pid = /= (\d+)/.exec(ask("xprop", ["-id", String(windowId), "_NET_WM_PID"]))?.[1];
    return [{ windowId, name: window.title, ...(pid ? { pid: Number(pid) } : {}) }];
  });
}

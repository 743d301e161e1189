import type { KeyInput } from "../wire/messages";
import { tell } from "./hostChannel";

/** Only shortcuts: what a person types in a field is no business of the desktop process. */
const isShortcut = (event: KeyboardEvent): boolean =>
  event.ctrlKey || event.metaKey || event.altKey || /^F\d+$/.test(event.key);

export function followKeys(): void {
  const follow = (type: KeyInput["type"]) => (event: KeyboardEvent) => {
    if (!event.isTrusted || !isShortcut(event)) return;
    tell({
      type: "key",
      input: {
        type,
        key: event.key,
        code: event.code,
        control: event.ctrlKey,
        shift: event.shiftKey,
        alt: event.altKey,
        meta: event.metaKey,
        isAutoRepeat: event.repeat,
      },
    });
  };
  addEventListener("keydown", follow("keyDown"), true);
  addEventListener("keyup", follow("keyUp"), true);
}

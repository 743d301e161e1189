import { describe, expect, it } from "vitest";
import { createToastQueue, type QueuedToast } from "./toastQueue";

/** A fake screen that lists toasts by their text, and a manual clock. */
function setUp() {
  let now = 0;
  const screen = new Map<string, string>();
  const queue = createToastQueue<string>(
    {
      show: (id, text) => screen.set(id, text),
      replace: (id, text) => screen.set(id, text),
      close: (id) => {
        screen.delete(id);
        queue.closed(id);
      },
    },
    () => now,
  );
  return {
    queue,
    show: (text: string, more: Partial<QueuedToast<string>> = {}) =>
      queue.present({ content: text, maxAgeMs: 10_000, ...more }),
    seen: () => [...screen.values()].join(" "),
    /** The display time of the oldest toast on screen runs out. */
    expire: () => {
      const [id = ""] = screen.keys();
      screen.delete(id);
      queue.closed(id);
    },
    wait: (ms: number) => {
      now += ms;
    },
  };
}

describe("toast queue", () => {
  it("shows three at a time, in order, and drops the ninth without a key", () => {
    const { show, seen, expire } = setUp();
    for (const text of "abcdefghi") show(text);
    show("grouped", { key: "k" });
    expect(seen()).toBe("a b c");
    const later = Array.from({ length: 6 }, () => {
      expire();
      return seen();
    });
    expect(later.at(-1)).toBe("g h grouped");
  });

  it("replaces a toast with the same key, on screen and in the waiting list", () => {
    const { show, seen, expire } = setUp();
    show("first", { key: "k" });
    show("second", { key: "k" });
    expect(seen()).toBe("second");
    show("b");
    show("c");
    show("waits", { key: "w" });
    show("waited", { key: "w" });
    expire();
    expire();
    expect(seen()).toBe("c waited");
  });

  it("drops a toast that waited too long, unless it has no age limit", () => {
    const { show, seen, expire, wait } = setUp();
    const calls: string[] = [];
    for (const text of "abc") show(text);
    show("stale", { onOpen: () => calls.push("opened"), onClose: () => calls.push("closed") });
    show("patient", { maxAgeMs: 0 });
    wait(11_000);
    expire();
    expect(seen()).toBe("b c patient");
    expect(calls).toEqual(["closed"]);
  });

  it("tells more beside toasts that stay", () => {
    const { show, seen, wait } = setUp();
    for (const text of "abcdefgh") show(text, { stays: true });
    show("failure");
    expect(seen()).toBe("a b c d e f g h failure");
    wait(11_000);
    show("i", { stays: true });
    expect(seen()).toContain("failure i");
  });

  it("shows nothing in a hidden page, and what came meanwhile on the return, however late", () => {
    const { queue, show, seen, expire, wait } = setUp();
    queue.follow("gone");
    for (const text of "abcd") show(text);
    wait(3_600_000);
    expect(seen()).toBe("");
    queue.follow("here");
    expect(seen()).toBe("a b c");
    wait(5_000);
    expire();
    expect(seen()).toBe("b c d");
  });

  it("drops nothing while its reader works in another program", () => {
    const { queue, show, seen, expire, wait } = setUp();
    queue.follow("elsewhere");
    for (const text of "abcd") show(text);
    wait(60_000);
    expire();
    expect(seen()).toBe("b c d");
  });

  it("frees a place however a toast was closed", () => {
    const { queue, show, seen } = setUp();
    for (let round = 0; round < 4; round += 1) {
      for (const text of "abcdefg") show(text);
      show("waiting", { key: "k" });
      queue.dismiss("k");
      queue.dismissAll();
      expect(seen()).toBe("");
    }
    show("next");
    expect(seen()).toBe("next");
  });

  it("keeps toasts without an age limit when a page is left", () => {
    const { queue, show, seen } = setUp();
    for (const text of "abc") show(text);
    show("offer", { maxAgeMs: 0 });
    queue.dismissNews();
    expect(seen()).toBe("offer");
  });

  it("lets a close callback show the next toast", () => {
    const { queue, show, seen } = setUp();
    show("a", { onClose: () => show("after a") });
    queue.dismissAll();
    expect(seen()).toBe("after a");
  });
});

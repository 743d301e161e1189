// @vitest-environment jsdom
import { expect, test } from "vitest";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";

test("the next person's files aren't buffered because the former one's were", async () => {
  localStorage.setItem("tessavon-last-user", "iris");
  localStorage.setItem("tessavon-buffer-mode", "s3");
  const { localFileBufferModeAtom, nextFileBufferModeAtom } = await import("./bufferState");
  expect(sharedStore.get(nextFileBufferModeAtom)).toBe("s3");
  sharedStore.set(userCell, { id: "noel", email: "" });
  expect(sharedStore.get(nextFileBufferModeAtom)).toBe("manual");
  sharedStore.set(localFileBufferModeAtom, "s3");
  sharedStore.set(userCell, { id: "ann", email: "" });
  expect(sharedStore.get(nextFileBufferModeAtom), "what their link asks for").toBe("s3");
});

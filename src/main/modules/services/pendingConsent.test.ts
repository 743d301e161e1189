import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { PendingConsent } from "./pendingConsent";

const folder = mkdtempSync(join(tmpdir(), "consent-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("a link ends only the consent that was asked for, once, also after a restart", () => {
  const file = join(folder, "consent.json");
  expect(new PendingConsent(file).take("box")).toBe(false);
  new PendingConsent(file).begin("BOX", 0);
  new PendingConsent(file).begin("iconik", 0);
  expect(new PendingConsent(file).take("frameio", 1)).toBe(false);
  expect(new PendingConsent(file).take("box", 1)).toBe(true);
  expect(new PendingConsent(file).take("box", 1)).toBe(false);
  expect(new PendingConsent(file).take("iconik", 3_600_001)).toBe(false);
});

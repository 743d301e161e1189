import { expect, test } from "vitest";
import { browserTypeOf } from "./browserType";

test.each([
  [
    "Chrome",
    "Mozilla/5.0 (Windows NT 10.0) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0 Safari/537.36",
  ],
  ["Safari", "Mozilla/5.0 (Macintosh) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.0 Safari/605.1.15"],
  ["Firefox", "Mozilla/5.0 (iPhone) AppleWebKit/605.1.15 (KHTML, like Gecko) FxiOS/140.0 Safari/605.1.15"],
  ["Others", "Mozilla/5.0 (compatible; MSIE 10.0)"],
])("%s is told from those whose names it also carries", (type, userAgent) =>
  expect(browserTypeOf(userAgent)).toBe(type),
);

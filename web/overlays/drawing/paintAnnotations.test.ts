import { expect, test } from "vitest";
import { breakText, outlineColorOf } from "./paintAnnotations";

test.each([
  ["Brighter, please", ["Brighter, please"]],
  ["Please make the logo a bit brighter", ["Please make the logo", "a bit brighter"]],
  [
    "ロゴをもう少し明るくしてください。お願いいたします",
    ["ロゴをもう少し明るくしてください。お願い", "いたします"],
  ],
  ["See https://example.com/a/long/address now", ["See https://example.", "com/a/long/address", "now"]],
])("on a picture that has room for 20 letters, %j is broken", (text, lines) => {
  expect(breakText(text, 20, ({ length }) => length)).toEqual(lines);
});

test("black ink has a light outline, every other a dark one", () => {
  expect(["#000000", "#3b3b3b", "#ff5733"].map(outlineColorOf).map((color) => color.slice(5, 8))).toEqual([
    "255",
    "255",
    "0, ",
  ]);
});

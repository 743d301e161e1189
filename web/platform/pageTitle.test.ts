// @vitest-environment jsdom
import { expect, test } from "vitest";
import { setTitlePart } from "./pageTitle";

test("the title tells of a presentation and an upload, and is the page's own again after them", () => {
  document.title = "Quorvane";
  setTitlePart("upload", "3 %");
  setTitlePart("presentation", "On air");
  expect(document.title).toBe("On air · 3 %");
  setTitlePart("upload", "");
  expect(document.title).toBe("On air");
  setTitlePart("presentation", "");
  expect(document.title).toBe("Quorvane");
});

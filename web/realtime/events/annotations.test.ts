import { expect, it } from "vitest";
import { AnnotationImage } from "./annotations";

it.each([
  ["image/png;base64,QUJD", true],
  ["image/jpeg;base64,QUI=", true],
  ["image/png;base64,QUJDR", false],
  ["image/png;base64,QUJDR===", false],
  ["image/svg+xml;base64,QUJD", false],
])("%s is an image that the page can decode: %s", (image, isValid) => {
  expect(AnnotationImage.safeParse(`data:${image}`).success).toBe(isValid);
});

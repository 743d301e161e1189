import { expect, it } from "vitest";
import { parseSpriteVtt } from "./spriteVtt";

it("reads the cells that have a place, and times that have hours", () => {
  const text = [
    "WEBVTT",
    "",
    "00:00:00.000 --> 00:00:05.500",
    "sprite.jpg#xywh=0,0,160,90",
    "",
    "01:02:03.250 --> 01:02:08.000",
    "sprite.jpg#xywh=320,180,160,90",
    "",
    "00:10 --> 00:15",
    "sprite.jpg#xywh=480,0,160,90",
    "",
    "00:00:20.000 --> 00:00:25.000",
    "a caption",
  ].join("\r\n");
  expect(parseSpriteVtt(text)).toEqual([
    { startTime: 0, endTime: 5.5, x: 0, y: 0, width: 160, height: 90 },
    { startTime: 3723.25, endTime: 3728, x: 320, y: 180, width: 160, height: 90 },
    { startTime: 0, endTime: 0, x: 480, y: 0, width: 160, height: 90 },
  ]);
});

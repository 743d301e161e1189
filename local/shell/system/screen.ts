import { EventEmitter } from "node:events";
import type { Display } from "electron";
import { describeWindow } from "../../engine/displayWindows";

const SIZE_WITHOUT_DISPLAY = { width: 1920, height: 1080 };

/** Its size stays as it is, so no events come. */
export const screen = Object.assign(new EventEmitter(), {
  /** There is only one. */
  getDisplayMatching(): Pick<Display, "workArea"> {
    const { width, height } = describeWindow() ?? SIZE_WITHOUT_DISPLAY;
    return { workArea: { x: 0, y: 0, width, height } };
  },
});

import type { Display } from "electron";
import { describeWindow } from "../../engine/displayWindows";

const SIZE_WITHOUT_DISPLAY = { width: 1920, height: 1080 };

export const screen = {
  /** There is only one. */
  getDisplayMatching(): Pick<Display, "workArea"> {
    const { width, height } = describeWindow() ?? SIZE_WITHOUT_DISPLAY;
    return { workArea: { x: 0, y: 0, width, height } };
  },
};

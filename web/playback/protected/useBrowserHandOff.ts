import { useState } from "react";
import { handOffToBrowser } from "./handOffToBrowser";

/** What a notice's button needs to open the meeting where its protected video plays. */
export function useBrowserHandOff(label: string) {
  const [isOpening, setOpening] = useState(false);
  const open = async () => {
    setOpening(true);
    await handOffToBrowser();
    setOpening(false);
  };
  return { label: isOpening ? "Opening…" : label, onClick: () => void open(), disabled: isOpening };
}

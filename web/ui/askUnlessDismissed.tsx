import { useState } from "react";
import { browserStorage } from "../platform/browserStorage";
import { Checkbox } from "./Checkbox";
import { type ConfirmDialogConfig, DialogKind, dialogs } from "./dialogs";

interface Question extends Partial<ConfirmDialogConfig> {
  title: string;
  onTick?: () => void;
}

/**
 * Asks before it acts, until somebody has ticked "Don't show this again". The local storage keeps that under the key, for
 * each question its own.
 */
export function askUnlessDismissed(
  dismissedKey: string,
  { onTick, body, onConfirm, ...config }: Question,
  act: () => void,
): void {
  if (browserStorage.read(dismissedKey) === "true") {
    act();
    return;
  }
  let isDismissed = false;
  const tick = (isNow: boolean) => {
    isDismissed = isNow;
    if (isNow) onTick?.();
  };
  dialogs.open(DialogKind.Confirm, {
    ...config,
    body: (
      <>
        <p>{body}</p>
        <DismissBox onTick={tick} />
      </>
    ),
    onConfirm() {
      if (isDismissed) browserStorage.write(dismissedKey, "true");
      void onConfirm?.();
      act();
    },
  });
}

function DismissBox({ onTick }: { onTick: (isTicked: boolean) => void }) {
  const [isTicked, setTicked] = useState(false);
  const tick = (isNow: boolean) => {
    setTicked(isNow);
    onTick(isNow);
  };
  return <Checkbox className="mt-4" label="Don't show this again" checked={isTicked} onChange={tick} />;
}

import { useId } from "react";
import { isPresentationShownAtom } from "../../stores/presentation";
import { QUALITY_LIMITATION_NOTES, qualityLimitationAtom } from "../../stores/qualityLimitation";
import { useAtomValue } from "../../stores/sharedStore";
import { PlayerRightControls } from "../controls/PlayerRightControls";
import { NotesToggles } from "../notes/NotesToggles";
import { liveCaptureAtom, stopBufferedShare } from "../presenting/presenting";
import { ReadyToPresentRow } from "../rows/ReadyToPresentRow";
import type { ReadyItem } from "../rows/readyItem";
import { useSecurityToggle } from "./panels/SecuritySidePanel";

/** The one row that the room sees. */
export function NowPlaying({ file }: { file: ReadyItem | undefined }) {
  const id = useId();
  const capture = useAtomValue(liveCaptureAtom);
  const isPresenting = useAtomValue(isPresentationShownAtom);
  const limitation = useAtomValue(qualityLimitationAtom);
  const security = useSecurityToggle();
  const item = capture?.row ?? file;
  if (!item) return null;
  return (
    <section aria-labelledby={id} className="-mx-1.5 mb-2">
      <header className="flex h-7 items-center justify-between px-1.5">
        <h3 id={id} className="text-body-sm font-semibold">
          Now playing
        </h3>
        {/* In place of the hidden preview's button: the text watermark can still be set and corrected. */}
        {isPresenting && <PlayerRightControls {...security} volumeSlot={null} showSmoothStreaming={false} />}
      </header>
      <ReadyToPresentRow
        item={{ ...item, selectable: false }}
        active
        onSelect={() => {}}
        removeLabel={item.source === "miris" ? "Stop 3D scene" : "Stop screenshare"}
        onRemove={capture ? () => void stopBufferedShare() : undefined}
      />
      {limitation && (
        <p role="status" className="px-1.5 text-body-xs text-warning">
          {QUALITY_LIMITATION_NOTES[limitation]}
        </p>
      )}
      {!capture && <NotesToggles className="px-1.5" />}
    </section>
  );
}

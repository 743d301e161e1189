import { useId } from "react";
import { useAtomValue } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { NotesToggles } from "../notes/NotesToggles";
import { liveCaptureAtom } from "../presenting/presenting";
import { ReadyToPresentRow } from "../rows/ReadyToPresentRow";
import type { ReadyItem } from "../rows/readyItem";

/** The one row that the room sees. */
export function NowPlaying({ file }: { file: ReadyItem | undefined }) {
  const id = useId();
  const capture = useAtomValue(liveCaptureAtom);
  const item = capture?.row ?? file;
  if (!item) return null;
  return (
    <section aria-labelledby={id} className="-mx-1.5 mb-2">
      <h3 id={id} className="flex h-7 items-center px-1.5 text-body-sm font-semibold">
        Now playing
      </h3>
      <ReadyToPresentRow
        item={{ ...item, selectable: false }}
        active
        onSelect={() => {}}
        removeLabel={item.source === "miris" ? "Stop 3D scene" : "Stop screenshare"}
        onRemove={capture ? () => void streaming.toggleStreaming() : undefined}
      />
      {!capture && <NotesToggles className="px-1.5" />}
    </section>
  );
}

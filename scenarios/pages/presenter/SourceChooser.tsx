import { useState } from "react";
import type { SourcePickerEntry } from "../../../src/shared/desktopApi";
import { desktopBridge } from "../../../web/platform/desktopBridge";
import { Button } from "../../../web/ui/Button";

/** "window:12:0" and "screen:0:0" carry the number that the engine knows. */
const numberOf = ({ id }: SourcePickerEntry): number => Number(id.split(":")[1]);

export function SourceChooser({ onAnswer }: { onAnswer: (answer: unknown) => void }) {
  const [sources, setSources] = useState<SourcePickerEntry[]>([]);
  const desktop = desktopBridge();
  if (!desktop) return null;
  const choose = async (source: SourcePickerEntry) => {
    const { selectScreenSource, selectWindowSource } = desktop.streaming;
    const select = source.id.startsWith("screen:") ? selectScreenSource : selectWindowSource;
    onAnswer(await select(numberOf(source)));
  };
  return (
    <section className="flex flex-col items-start gap-3">
      <Button size="sm" onClick={async () => setSources(await desktop.getSourcesWithThumbnails())}>
        List sources
      </Button>
      <ul aria-label="Sources" className="grid w-full grid-cols-3 gap-3">
        {sources.map((source) => (
          <li key={source.id}>
            <button type="button" className="w-full text-left" onClick={() => void choose(source)}>
              <img
                src={source.thumbnail ?? undefined}
                alt=""
                className="aspect-video w-full object-contain"
              />
              {source.name}
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

import { useState } from "react";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { desktopBridge } from "../../../web/platform/desktopBridge";
import { Button } from "../../../web/ui/Button";
import { Input } from "../../../web/ui/Input";
import { Label } from "../../../web/ui/Label";
import { PublishForm } from "./PublishForm";
import { SourceChooser } from "./SourceChooser";
import { usePreview } from "./usePreview";

type Streaming = DesktopApi["streaming"];

/** Chooses a source, shows it and plays it, with the calls of the desktop bridge and nothing else. */
export function PresenterPage() {
  const streaming = desktopBridge()?.streaming;
  const { video, frame } = usePreview();
  const [filePath, setFilePath] = useState("");
  const [answer, setAnswer] = useState("");
  if (!streaming) return <main>This page needs the desktop window.</main>;

  const ask = async (question: (engine: Streaming) => Promise<unknown>) =>
    setAnswer(JSON.stringify(await question(streaming)));
  const controls: [label: string, question: (engine: Streaming) => Promise<unknown>][] = [
    ["Open file", (engine) => engine.selectFileSource(filePath)],
    ["Take screen", (engine) => engine.selectScreenSource()],
    ["Play", (engine) => engine.resumePlayback()],
    ["Pause", (engine) => engine.pausePlayback()],
    ["Back", (engine) => engine.stepBackward()],
    ["Forward", (engine) => engine.stepForward()],
    ["To 1 s", (engine) => engine.seekTo(1)],
  ];

  return (
    <main className="mx-auto flex max-w-2xl flex-col gap-4 p-6">
      <h1 className="text-heading">Presenter</h1>
      <video ref={video} autoPlay muted playsInline className="aspect-video w-full rounded-md bg-stage" />
      <output aria-label="Frame">{frame}</output>
      <Label className="flex-col items-start">
        File
        <Input value={filePath} onChange={(event) => setFilePath(event.target.value)} />
      </Label>
      <div className="flex flex-wrap gap-2">
        {controls.map(([label, question]) => (
          <Button key={label} size="sm" variant="secondary" onClick={() => void ask(question)}>
            {label}
          </Button>
        ))}
      </div>
      <output aria-label="Answer">{answer}</output>
      <SourceChooser onAnswer={(chosen) => setAnswer(JSON.stringify(chosen))} />
      <PublishForm streaming={streaming} />
    </main>
  );
}

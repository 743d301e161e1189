import { useState } from "react";
import { Progress } from "../../../web/ui/Progress";
import { Slider } from "../../../web/ui/Slider";
import { Specimen } from "./Specimen";

export function SliderSpecimens({ report }: { report: (text: string) => void }) {
  const [position, setPosition] = useState([40]);
  return (
    <Specimen title="Sliders and progress">
      <div className="flex gap-6">
        <div className="flex flex-1 flex-col gap-4">
          <Slider
            aria-label="Scale"
            value={position}
            max={120}
            bufferValue={80}
            hoverTrackSize="lg"
            hoverThumbSize="lg"
            thumbSize="md"
            onValueChange={setPosition}
            onValueCommit={([value]) => report(`scale ${value}`)}
          />
          <Slider aria-label="Range" defaultValue={[20, 60]} thumbSize="md" />
          <Slider aria-label="Read-only position" value={[50]} readOnly thumbSize="md" />
          <Slider aria-label="Disabled position" value={[50]} disabled />
          <Progress aria-label="Upload" value={64} />
          <Progress aria-label="Not started" />
        </div>
        <div className="h-28">
          <Slider aria-label="Volume" orientation="vertical" defaultValue={[70]} thumbSize="md" />
        </div>
      </div>
    </Specimen>
  );
}

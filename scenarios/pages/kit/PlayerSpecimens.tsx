import { useState } from "react";
import { VideoController } from "../../../web/sources/controls/VideoController";
import { ReadyToPresentRow } from "../../../web/sources/rows/ReadyToPresentRow";
import type { ReadyItem } from "../../../web/sources/rows/readyItem";
import { SourceType } from "../../../web/stores/vocabulary";
import { Specimen } from "./Specimen";

const ITEMS: ReadyItem[] = [
  {
    id: "1",
    name: "Long_Shore_SQ20_comp_with_a_very_long_name_v07.mp4",
    status: "ready",
    source: "webrtc",
    selectable: true,
    durationLabel: "0:48",
    sizeLabel: "312.4 MB",
    keyframeGapSec: 12,
  },
  {
    id: "2",
    name: "Dune_Study_v03.mov",
    status: "buffering",
    source: "local",
    selectable: false,
    stepPhase: "converting",
    convertPercent: 42,
  },
  { id: "3", name: "Titles_v02.mov", status: "failed", source: "local", selectable: false },
  {
    id: "4",
    name: "Harbour_R2_v11.mov",
    status: "ready",
    source: "frameio",
    selectable: true,
    isDrm: true,
    durationLabel: "21:05",
  },
];

export function PlayerSpecimens({ report }: { report: (text: string) => void }) {
  const [playing, setPlaying] = useState(false);
  const [looping, setLooping] = useState(false);
  const [muted, setMuted] = useState(false);
  const [time, setTime] = useState(768);
  return (
    <>
      <Specimen title="Playbar">
        <VideoController
          sourceType={SourceType.File}
          isPlaying={playing}
          isLooping={looping}
          isMuted={muted}
          currentTime={time}
          duration={1265}
          onPlayPause={() => setPlaying(!playing)}
          onLoopToggle={() => setLooping(!looping)}
          onMuteToggle={() => setMuted(!muted)}
          onSeek={(seconds) => {
            setTime(seconds);
            report(`sought ${Math.round(seconds)}`);
          }}
        />
        <VideoController className="mt-6" sourceType={SourceType.Window} />
      </Specimen>
      <Specimen title="Ready to present">
        <div className="-mx-1.5 -mt-1">
          {ITEMS.map((item) => (
            <ReadyToPresentRow
              key={item.id}
              item={item}
              active={item.id === "4"}
              onSelect={({ name }) => report(`presents ${name}`)}
              onRemove={({ name }) => report(`removes ${name}`)}
              onRetry={({ name }) => report(`tries ${name} again`)}
              onBufferInstead={({ name }) => report(`buffers ${name}`)}
            />
          ))}
        </div>
      </Specimen>
    </>
  );
}

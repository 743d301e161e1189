import { MonitorUp } from "lucide-react";
import { useAtomValue } from "../../../stores/sharedStore";
import { liveCaptureAtom } from "../../presenting/presenting";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { toggleAppShare } from "../../screenshare/toggleAppShare";
import { useScreenshareOption } from "../../screenshare/useScreenshareOption";
import { closeSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";

/** A window, screen or tab, in real time. */
export function AddScreenshare({ hasContent }: AddEntryProps) {
  const choice = useScreenshareOption();
  const isLive = useAtomValue(liveCaptureAtom) !== null;
  if (choice?.option !== "webrtc") return null;
  return (
    <SourceOptionRow
      state={choice.state}
      icon={<MonitorUp size={16} aria-hidden />}
      title={hasContent ? "Add screenshare" : "Present your screen"}
      subtitle={isLive ? "Screenshare active" : "Select any window or tab"}
      onClick={() => {
        closeSidePanel();
        void toggleAppShare();
      }}
    />
  );
}

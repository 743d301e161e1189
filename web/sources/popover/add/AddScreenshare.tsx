import { MonitorUp } from "lucide-react";
import type { MouseEvent } from "react";
import { hostCapabilities } from "../../../platform/platform";
import type { OptionState } from "../../../policy/deliveryOptions";
import { supportsKeyFrameEncodingOption } from "../../../publishing/whip/keyFrames";
import { useAtomValue } from "../../../stores/sharedStore";
import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { liveCaptureAtom } from "../../presenting/presenting";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { launchBufferedShare } from "../../screenshare/launchScreenshare";
import { toggleAppShare } from "../../screenshare/toggleAppShare";
import { useScreenshareOption } from "../../screenshare/useScreenshareOption";
import { closeSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";

const UNSUPPORTED: OptionState = { status: "disabled", reason: "Requires Chrome 122+" };

/** A window, screen or tab, in real time or through the buffer. */
export function AddScreenshare({ hasContent }: AddEntryProps) {
  const choice = useScreenshareOption();
  const row = useAtomValue(liveCaptureAtom)?.row;
  const isLive = row?.source === "screenshare";
  const refusal = useChannelLimitRefusal();
  if (!choice) return null;
  const isBuffered = choice.option === "buffered";
  const isUnsupported =
    isBuffered && hostCapabilities().opensWindowsInItself && !supportsKeyFrameEncodingOption();
  return (
    <SourceOptionRow
      state={isUnsupported ? UNSUPPORTED : choice.state}
      icon={<MonitorUp size={16} aria-hidden />}
      title={hasContent ? "Add screenshare" : "Present your screen"}
      subtitle={isLive ? "Screenshare active" : "Select any window or tab"}
      live={isLive ? { isDrm: row.isDrm === true } : undefined}
      refusal={isLive ? undefined : refusal}
      onClick={({ screenX: x, screenY: y }: MouseEvent) => {
        closeSidePanel();
        void (isBuffered ? launchBufferedShare({ x, y }) : toggleAppShare());
      }}
    />
  );
}

import type { MouseEvent } from "react";
import { hostCapabilities } from "../../../platform/platform";
import {
  KEY_FRAME_OPTION_MISSING_TEXT,
  supportsKeyFrameEncodingOption,
} from "../../../publishing/whip/keyFrames";
import { useAtomValue } from "../../../stores/sharedStore";
import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { liveCaptureAtom } from "../../presenting/presenting";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { openUnless, screenshareOption } from "../../rows/sourceOptions";
import { launchBufferedShare } from "../../screenshare/launchScreenshare";
import { toggleAppShare } from "../../screenshare/toggleAppShare";
import { closeSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";

const UNSUPPORTED = { reason: KEY_FRAME_OPTION_MISSING_TEXT };

/** A window, screen or tab, in real time or through the buffer. */
export function AddScreenshare({ hasContent, options }: AddEntryProps) {
  const { screenshareOption: option, offerBufferedScreenshare, sectionProps } = options;
  const { appWindowDisabled, bufferedScreenDisabled } = sectionProps;
  const row = useAtomValue(liveCaptureAtom)?.row;
  const isLive = row?.source === "screenshare";
  const refusal = useChannelLimitRefusal();
  if (!option) return null;
  const isUnsupported =
    offerBufferedScreenshare && hostCapabilities().opensWindowsInItself && !supportsKeyFrameEncodingOption();
  return (
    <SourceOptionRow
      state={openUnless(isUnsupported ? UNSUPPORTED : (appWindowDisabled ?? bufferedScreenDisabled))}
      {...screenshareOption(hasContent)}
      {...(isLive && { subtitle: "Screenshare active" })}
      live={isLive ? { isDrm: row.isDrm === true } : undefined}
      refusal={isLive ? undefined : refusal}
      onClick={({ screenX: x, screenY: y }: MouseEvent) => {
        closeSidePanel();
        void (offerBufferedScreenshare ? launchBufferedShare({ x, y }) : toggleAppShare());
      }}
    />
  );
}

import { useMemo, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { generateAvatarColor } from "../../ui/colorGenerator";
import { useAvatarUserKey } from "../session/useMeetingIdentity";

const TOOLBAR_STROKE_WIDTH = 0.005;
const TOOLBAR_STROKE_TTL_MS = 10_000;

export type DrawingTool = "pen" | "text";

export interface StrokeStyle {
  strokeColor: string;
  /** Of the shorter side of the video's element. */
  strokeWidth: number;
  /** Milliseconds. */
  strokeTTL: number;
}

/** What is open over the button that starts and stops drawing. It closes with that button. */
export const shownDrawingToolsAtom = atom<"nothing" | "tools" | "palette">("nothing");
shownDrawingToolsAtom.onMount = (show) => () => show("nothing");

/** Whether this participant draws, with which tool and in which colour. Only videos can be drawn on. */
export function useDrawingControls(meetingId: string, hasVideo: boolean) {
  const isAllowed = useAtomValue(meetingPermissionsAtom).canDraw;
  const [isOn, setDrawing] = useState(false);
  if (isOn && !isAllowed) setDrawing(false);
  const canDraw = isAllowed && hasVideo;
  const isDrawing = isOn && hasVideo;
  const [tool, setTool] = useState<DrawingTool>("pen");
  const [chosenColor, setColor] = useState<string>();
  const userKey = useAvatarUserKey(meetingId);
  const color = chosenColor ?? generateAvatarColor(userKey);

  return useMemo(() => {
    const toggleDrawing = () => {
      mixpanelService.track(
        isDrawing ? MixpanelEvent.MeetingRoomStopDrawing : MixpanelEvent.MeetingRoomStartDrawing,
      );
      setDrawing(!isDrawing);
    };
    const startDrawing = () => {
      if (!isDrawing) toggleDrawing();
    };
    const stroke: StrokeStyle = {
      strokeColor: color,
      strokeWidth: TOOLBAR_STROKE_WIDTH,
      strokeTTL: TOOLBAR_STROKE_TTL_MS,
    };
    return { canDraw, isDrawing, toggleDrawing, startDrawing, tool, setTool, setColor, stroke };
  }, [canDraw, isDrawing, tool, color]);
}

export type DrawingControls = ReturnType<typeof useDrawingControls>;

import { useEffect, useState } from "react";
import {
  type PlaybackController,
  runPlaybackController,
  type WebrtcControllerInput,
} from "./playbackController";

/** Runs a controller for each input. It never renders the caller again: others subscribe to it. */
export function usePlaybackController(input: WebrtcControllerInput | null): PlaybackController | null {
  const [running, setRunning] = useState<{ input: WebrtcControllerInput; playback: PlaybackController }>();
  useEffect(() => {
    if (!input) return;
    const ending = new AbortController();
    setRunning({ input, playback: runPlaybackController(input, ending.signal) });
    return () => ending.abort();
  }, [input]);
  return running?.input === input ? running.playback : null;
}

import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { hostCapabilities } from "../../platform/platform";
import { screenshareOptionState } from "../../policy/screenshareOption";
import { useScreenshareBufferMode } from "../../policy/useBufferModes";
import { useSourceAvailability } from "../../policy/useSourceAvailability";

interface ScreenshareFacts {
  /** The browser can request key frames, without which it can't share through the buffer. */
  bufferedScreenshareSupported: boolean;
}

/** How a page in a browser or a meeting client can share a screen. */
export function useScreenshareOptions({ bufferedScreenshareSupported }: ScreenshareFacts) {
  const { canShareInRealTime: screenshareSupported, isMeetingClient } = hostCapabilities();
  const { workspace, isLoading: isWorkspaceLoading } = useCurrentWorkspace();
  const hasWebrtcScreenshare = workspace !== undefined;
  const hasBufferedScreenshare = workspace !== undefined;
  const picked = screenshareOptionState(useSourceAvailability(), {
    webrtcAvailable: hasWebrtcScreenshare && screenshareSupported,
    // From a meeting client, a window of the person's browser can capture instead.
    bufferedAvailable: hasBufferedScreenshare && (isMeetingClient || bufferedScreenshareSupported),
    preferred: useScreenshareBufferMode().mode,
  });
  return {
    ...{ isWorkspaceLoading, hasWebrtcScreenshare, hasBufferedScreenshare, screenshareSupported },
    /** Undefined where there is no way to share. */
    screenshareOption: picked?.option,
    offerBufferedScreenshare: picked?.option === "buffered",
    state: picked?.state,
  };
}

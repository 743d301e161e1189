import { useEffect, useState } from "react";
import { withTimeout } from "../lib/withTimeout";
import { detectPlatform, Platform } from "../platform/platform";

export interface PlatformInit {
  isInitialized: boolean;
  isInitializing: boolean;
  error: Error | null;
  platform: Platform;
}

const HOST_ANSWER_MS = 8000;

/** Resolves when the meeting client is ready for calls; loading its library is not part of the time it has. */
async function prepareHost(platform: Platform): Promise<void> {
  if (platform === Platform.ZOOM) {
    const { initializeZoomSdk } = await import("../platform/zoomSdk");
    await withTimeout(initializeZoomSdk(), HOST_ANSWER_MS, "Zoom SDK init");
  } else if (platform === Platform.TEAMS) {
    const { initializeTeams } = await import("../platform/teamsSdk");
    await withTimeout(initializeTeams(), HOST_ANSWER_MS, "Teams app.initialize()");
  }
}

function startingState(): PlatformInit {
  const platform = detectPlatform();
  const hasSdk = platform === Platform.ZOOM || platform === Platform.TEAMS;
  return { isInitialized: !hasSdk, isInitializing: hasSdk, error: null, platform };
}

export function usePlatformInit(): PlatformInit {
  const [state, setState] = useState(startingState);
  const { platform, isInitialized } = state;

  useEffect(() => {
    if (isInitialized) return;
    let left = false;
    prepareHost(platform).then(
      () => left || setState({ isInitialized: true, isInitializing: false, error: null, platform }),
      (reason: unknown) => {
        const error = reason instanceof Error ? reason : new Error("Platform initialization failed");
        if (!left) setState({ isInitialized: false, isInitializing: false, error, platform });
      },
    );
    return () => {
      left = true;
    };
  }, [platform, isInitialized]);

  return state;
}

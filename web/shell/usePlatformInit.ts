import { useEffect, useState } from "react";
import { withTimeout } from "../../src/shared/withTimeout";
import { detectPlatform, hostCapabilities, Platform } from "../platform/platform";

export interface PlatformInit {
  isInitialized: boolean;
  isInitializing: boolean;
  error: Error | null;
  platform: Platform;
}

const HOST_ANSWER_MS = 8000;

/** Resolves when the meeting client is ready for calls; loading its library is not part of the time it has. */
async function prepareHost(platform: Platform): Promise<void> {
  switch (platform) {
    case Platform.ZOOM: {
      const { initializeZoomSdk } = await import("../platform/zoomSdk");
      return withTimeout(initializeZoomSdk(), HOST_ANSWER_MS, "Zoom SDK init");
    }
    case Platform.TEAMS: {
      const { initializeTeams } = await import("../platform/teamsSdk");
      return withTimeout(initializeTeams(), HOST_ANSWER_MS, "Teams app.initialize()");
    }
    case Platform.GOOGLE_MEET:
    case Platform.DESKTOP:
    case Platform.WEB:
      return;
    default:
      platform satisfies never;
  }
}

function startingState(): PlatformInit {
  const platform = detectPlatform();
  const { hasLibrary } = hostCapabilities();
  return { isInitialized: !hasLibrary, isInitializing: hasLibrary, error: null, platform };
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

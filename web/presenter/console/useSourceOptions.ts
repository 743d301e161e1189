import type { OptionState } from "../../policy/deliveryOptions";
import { screenshareOptionState } from "../../policy/screenshareOption";
import { useScreenshareBufferMode } from "../../policy/useBufferModes";
import { useSourceAvailability } from "../../policy/useSourceAvailability";
import { useCurrentWorkspace } from "../../session/useCurrentWorkspace";
import { useEffectiveFeatureDefaults } from "../../session/workspaceQueries";
import { useAtomValue } from "../../stores/sharedStore";
import { screenAccessStateAtom } from "../../streaming/streamingState";
import { useIsFeatureEnabled } from "../settings/advancedMode";

const HIDDEN: OptionState = { status: "hidden" };
const CAPTURE_BLOCKED: OptionState = {
  status: "disabled",
  reason: "An open program forbids capturing the screen",
};

/** What can be presented from here now. */
export function useSourceOptions(): { screenshare: OptionState; premiere: OptionState } {
  const { slug, workspace } = useCurrentWorkspace();
  const states = useSourceAvailability();
  const { mode: preferred } = useScreenshareBufferMode();
  const { data: defaults } = useEffectiveFeatureDefaults(slug);
  const isCaptureBlocked = useAtomValue(screenAccessStateAtom).screen.blocked;
  const isPremiereUnlocked = useIsFeatureEnabled("premiere");

  const screenshare = screenshareOptionState(states, {
    webrtcAvailable: true,
    bufferedAvailable: false,
    preferred,
  });
  const hasPremiere = isPremiereUnlocked && workspace !== undefined && defaults?.premiereEnabled !== false;
  return {
    screenshare:
      screenshare?.state.status === "available" && isCaptureBlocked
        ? CAPTURE_BLOCKED
        : (screenshare?.state ?? HIDDEN),
    premiere: hasPremiere ? states.premiere : HIDDEN,
  };
}

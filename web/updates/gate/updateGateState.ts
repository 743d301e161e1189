import { compareSemver } from "../../../src/shared/compareSemver";
import type { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";
import { atom, sharedStore } from "../../stores/sharedStore";

/** "update": the app installs the new version itself. "download": the user has to fetch the installer. */
export type UpdateGateMode = "update" | "download";

export interface UpdateGateState {
  launchCheckPending: boolean;
  /** The installed version. */
  current: string | null;
  /** The newest published version; null while the app is up to date. */
  latest: string | null;
  /** The app is blocked until it is updated. */
  enforced: boolean;
  mode: UpdateGateMode;
  /** The update started from the block. Checks change nothing unless it is "idle". */
  phase: "idle" | "downloading" | "installing" | "failed";
  percent: number;
  /** Why the last update failed. */
  error: string | null;
}

export const updateGateAtom = atom<UpdateGateState>({
  launchCheckPending: false,
  current: null,
  latest: null,
  enforced: false,
  mode: "update",
  phase: "idle",
  percent: 0,
  error: null,
});

export const updateGateActiveAtom = atom((get) => {
  const { enforced, phase } = get(updateGateAtom);
  return enforced || phase !== "idle";
});

export const getUpdateGateState = (): UpdateGateState => sharedStore.get(updateGateAtom);

export function setUpdateGateState(patch: Partial<UpdateGateState>): void {
  sharedStore.set(updateGateAtom, (state) => ({ ...state, ...patch }));
}

/** Returns the unsubscribe function. @public */
export const subscribeUpdateGate = (listener: () => void): (() => void) =>
  sharedStore.sub(updateGateAtom, listener);

export const isUpdateGateActive = (): boolean => sharedStore.get(updateGateActiveAtom);

export function hasNewerDesktopVersion(
  state: UpdateGateState,
): state is UpdateGateState & { current: string; latest: string } {
  return state.current !== null && state.latest !== null && compareSemver(state.latest, state.current) > 0;
}

const trackedKeys = new Set<string>();

/** The gate reports before analytics has loaded, so this waits for it. An event with a `key` is sent once per page. */
export function trackUpdateGateEvent(event: MixpanelEvent, properties: EventProperties, key?: string): void {
  if (key !== undefined) {
    if (trackedKeys.has(key)) return;
    trackedKeys.add(key);
  }
  mixpanelService.onReady(() => mixpanelService.track(event, properties));
}

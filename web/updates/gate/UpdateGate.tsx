import { useEffect, useRef } from "react";
import { useAtomValue } from "../../stores/sharedStore";
import { Spinner } from "../../ui/Spinner";
import { toast } from "../../ui/toast";
import { startUpdateGateChecks, updateDeferralAtom } from "./gateChecks";
import { UpdateRequiredOverlay, UpdateRequiredView } from "./UpdateRequiredView";
import { hasNewerDesktopVersion, updateGateAtom } from "./updateGateState";

const TOAST_GROUP = "desktop-update-required";

/** Covers an outdated desktop app until it is updated. Who is busy gets a notice instead. */
export function UpdateGate() {
  const state = useAtomValue(updateGateAtom);
  const isBusy = useAtomValue(updateDeferralAtom) !== null;
  useEffect(startUpdateGateChecks, []);

  const newerVersion = hasNewerDesktopVersion(state) ? state.latest : null;
  const isBlocking = (state.enforced && newerVersion !== null && !isBusy) || state.phase !== "idle";
  useDeferredUpdateNotice(isBlocking ? null : newerVersion);

  if (isBlocking) {
    return (
      <UpdateRequiredOverlay>
        <UpdateRequiredView state={state} />
      </UpdateRequiredOverlay>
    );
  }
  return state.launchCheckPending && !isBusy ? <LaunchCheckOverlay /> : null;
}

function useDeferredUpdateNotice(version: string | null): void {
  const announced = useRef(new Set<string>());
  useEffect(() => {
    if (version === null) {
      toast.dismiss(TOAST_GROUP);
    } else if (!announced.current.has(version)) {
      announced.current.add(version);
      toast.info(`Quorvane ${version} is available`, "You’ll be asked to update before you next present.", {
        group: TOAST_GROUP,
        autoClose: false,
        maxAgeMs: 0,
      });
    }
  }, [version]);
}

function LaunchCheckOverlay() {
  return (
    <UpdateRequiredOverlay>
      <div role="status" className="flex flex-1 flex-col items-center justify-center gap-8">
        <Spinner size={80} aria-hidden />
        <p className="text-h2 font-medium tracking-normal">Checking for updates…</p>
      </div>
    </UpdateRequiredOverlay>
  );
}

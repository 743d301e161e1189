import { useEffect } from "react";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { buildId } from "../platform/buildInfo";
import { onMissingModule } from "../platform/missingModules";
import { localFileListAtom } from "../stores/browserFileList";
import { autoReloadBlockerAtom } from "../stores/loss";
import { atom, followAtom } from "../stores/sharedStore";
import { ToastCloseButton } from "../ui/ToastBody";
import { toast } from "../ui/toast";
import { newBuildReloadBlocker } from "./newBuildBlocker";
import { createNewBuildReload } from "./newBuildReload";

export const AUTO_RELOADED_FOR_KEY = "tessavon:autoReloadedFor";

const CHECK_MS = 600_000;
const NOTICE_GROUP = "new-version";

async function fetchDeployedBuildId(): Promise<string | null> {
  try {
    const answer = await fetch("/version.json", { cache: "no-store" });
    const { buildId } = answer.ok ? ((await answer.json()) as { buildId?: unknown }) : {};
    return typeof buildId === "string" && buildId ? buildId : null;
  } catch {
    return null;
  }
}

function hasReloadedFor(buildId: string): boolean {
  try {
    return window.sessionStorage.getItem(AUTO_RELOADED_FOR_KEY) === buildId;
  } catch {
    // A tab that cannot remember its reload must not start one: it might never end.
    return true;
  }
}

function reload(toBuildId: string, automatic: boolean): void {
  mixpanelService.track(
    MixpanelEvent.WebNewVersionReload,
    { fromBuildId: buildId, toBuildId, automatic },
    { unloading: true },
  );
  try {
    if (automatic) window.sessionStorage.setItem(AUTO_RELOADED_FOR_KEY, toBuildId);
  } catch {
    // Reading it has worked, so this hardly happens.
  }
  window.location.reload();
}

/** The next page wouldn't list the films that the browser plays, and their presenter had to pick them again. */
const wouldEndSomethingAtom = atom(
  (get) => get(autoReloadBlockerAtom) !== null || get(localFileListAtom).files.length > 0,
);

/** Only while the reload takes nothing from its reader. */
function offerReload(onAccept: () => void): void {
  followAtom(wouldEndSomethingAtom, (isBusy) => {
    if (isBusy) return toast.dismiss(NOTICE_GROUP);
    toast.info("A new version of Tessavon is available", "Click here to reload.", {
      group: NOTICE_GROUP,
      autoClose: false,
      closeOnClick: false,
      // It lies on the picture.
      closeButton: ToastCloseButton,
      draggable: false,
      maxAgeMs: 0,
      onClick: onAccept,
    });
  });
}

export function useNewBuildReload(): void {
  useEffect(() => {
    const watch = createNewBuildReload({
      ownBuildId: buildId,
      fetchDeployedBuildId,
      blocker: newBuildReloadBlocker,
      hasReloadedFor,
      reload,
      onDeferred: (toBuildId, blocker) =>
        mixpanelService.track(MixpanelEvent.WebNewVersionReloadDeferred, {
          fromBuildId: buildId,
          toBuildId,
          blocker,
        }),
      offerReload,
    });
    const check = () => void watch.check();
    const checkWhenSeen = () => {
      if (document.visibilityState === "visible") check();
    };
    const listeners = new AbortController();
    const { signal } = listeners;
    const timer = setInterval(check, CHECK_MS);
    document.addEventListener("visibilitychange", checkWhenSeen, { signal });
    window.addEventListener("online", checkWhenSeen, { signal });
    onMissingModule(() => void watch.checkMissing(), signal);
    return () => {
      clearInterval(timer);
      listeners.abort();
      watch.stop();
    };
  }, []);
}

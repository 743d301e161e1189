import { DRM_POPUP_SESSION_KEY } from "../platform/drmPopup";
import { normalizeStoredFileBufferMode } from "../policy/bufferModes";
import { localFileBufferModeAtom } from "../policy/bufferState";
import { drmChoiceAtom, forensicChoiceAtom } from "../policy/securityState";
import { sharedStore } from "../stores/sharedStore";
import {
  PERSONAL_WORKSPACE_SLUG,
  setLinkedWorkspace,
  storedWorkspaceSlugAtom,
} from "../stores/workspaceState";

const CONSUMED = ["workspaceSlug", "bufferMode", "source", "drm"] as const;

/** What another surface hands over in a link: where to work, and how to deliver and protect. */
export function applyHashParams(hash: string = window.location.hash): void {
  if (!hash) return;
  try {
    const params = new URLSearchParams(hash.replace(/^#/, ""));
    const slug = params.get("workspaceSlug");
    // The personal workspace enforces no protection, and anybody can write a link: nobody chooses it by following one.
    const isWayOut =
      slug === PERSONAL_WORKSPACE_SLUG &&
      sharedStore.get(storedWorkspaceSlugAtom) !== PERSONAL_WORKSPACE_SLUG;
    // First: the choices below belong to this workspace.
    if (slug && !isWayOut) setLinkedWorkspace(slug);
    const bufferMode = normalizeStoredFileBufferMode(params.get("bufferMode"));
    if (bufferMode) sharedStore.set(localFileBufferModeAtom, bufferMode);
    const isDrmPopup = params.get("source") === "drm-popup";
    const drm = params.get("drm");
    if (drm === "1") sharedStore.set(drmChoiceAtom, true);
    // What was switched off for the link's workspace stays on in any other.
    if (!isWayOut) {
      if (isDrmPopup && bufferMode === "mediapackage") sharedStore.set(forensicChoiceAtom, false);
      if (drm === "0") sharedStore.set(drmChoiceAtom, false);
    }
    if (isDrmPopup) window.sessionStorage.setItem(DRM_POPUP_SESSION_KEY, "1");
  } catch {
    // The page opens without them.
  }
}

/** They hold for one opening: a reload or a copied URL must not apply them again. */
export function stripHashParams(): void {
  try {
    const { pathname, search, hash } = window.location;
    const params = new URLSearchParams(hash.replace(/^#/, ""));
    if (!CONSUMED.some((name) => params.has(name))) return;
    for (const name of CONSUMED) params.delete(name);
    const rest = String(params);
    window.history.replaceState({}, "", pathname + search + (rest && `#${rest}`));
  } catch {
    // The URL then keeps them.
  }
}

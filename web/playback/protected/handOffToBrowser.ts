import { authApi } from "../../api/authApi";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { openPlatformUrl, preopenWindow } from "../../platform/openExternally";
import { detectPlatform, hostCapabilities } from "../../platform/platform";
import { fileBufferModeAtom } from "../../policy/bufferState";
import { drmChoiceAtom, forensicActiveAtom } from "../../policy/securityState";
import { userAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom, storedWorkspaceSlugAtom } from "../../stores/workspaceState";
import { offerLink } from "../../ui/offerLink";
import { meetingIdOfPage } from "./meetingIdOfPage";

/** What the page that opens needs, to be the same viewer with the same settings. */
export function handOffFragment(code: string | undefined): string {
  const slug = sharedStore.get(currentWorkspaceSlugAtom) ?? sharedStore.get(storedWorkspaceSlugAtom);
  const bufferMode = sharedStore.get(fileBufferModeAtom);
  // The link doesn't hand over the watermark, which can have taken DRM's place: without either, films would go out bare.
  const drm = sharedStore.get(forensicActiveAtom) ? null : sharedStore.get(drmChoiceAtom);
  const values: [name: string, value: string | null | undefined][] = [
    ["authCode", code],
    ["workspaceSlug", slug],
    ["bufferMode", bufferMode],
    ["drm", drm === null ? null : drm ? "1" : "0"],
    ["source", "drm-popup"],
    // Whoever else is signed in there is asked.
    ["userId", code && sharedStore.get(userAtom)?.id],
  ];
  const given = values.filter(([, value]) => value);
  return `#${given.map(([name, value]) => `${name}=${encodeURIComponent(value as string)}`).join("&")}`;
}

/** Without a code the viewer signs in there. */
const takeCode = () =>
  authApi.generateAuthCode().then(
    ({ code }) => code,
    () => undefined,
  );

/** Opens the meeting in a browser that can play what this page cannot, as the same person. */
export async function handOffToBrowser(): Promise<void> {
  const target = `${window.location.origin}/web/meeting/${encodeURIComponent(meetingIdOfPage())}`;
  const bridge = getDesktopBridge();
  if (bridge?.openExternal) {
    bridge.openExternal(target + handOffFragment(await takeCode()));
    return;
  }
  // The link that is copied holds no code: it may be sent on to somebody else.
  const offer = () =>
    offerLink(target, { copied: "Paste it into your browser to watch.", notCopied: "Open in a browser" });
  const platform = detectPlatform();
  const opened = preopenWindow(platform);
  if (!opened && !hostCapabilities().opensLinksItself) return offer();
  try {
    const url = target + handOffFragment(await takeCode());
    if ((await openPlatformUrl(url, platform, opened)) === null) await offer();
  } catch {
    opened?.close();
    await offer();
  }
}

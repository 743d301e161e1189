/** Safari's legacy key interface, which the DOM typings lack. */
export interface WebKitKeySession extends EventTarget {
  update(license: Uint8Array): void;
}

export interface WebKitMediaKeys {
  createSession(contentType: string, sessionData: Uint8Array): WebKitKeySession;
}

export interface WebKitVideoElement extends HTMLVideoElement {
  webkitKeys?: WebKitMediaKeys | null;
  webkitSetMediaKeys(keys: WebKitMediaKeys | null): void;
  /** Safari's native FairPlay path starts and pauses this element itself. */
  _fpActive?: boolean;
}

export function createWebKitMediaKeys(): WebKitMediaKeys {
  const host = window as unknown as { WebKitMediaKeys: new (keySystem: string) => WebKitMediaKeys };
  return new host.WebKitMediaKeys("com.apple.fps.1_0");
}

export const isDrivenByNativeFairplay = (video: HTMLMediaElement): boolean =>
  (video as WebKitVideoElement)._fpActive === true;

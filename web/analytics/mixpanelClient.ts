import type { Mixpanel } from "mixpanel-browser";
import { bootLoader } from "../platform/bootLoader";
import { redactUrl } from "../platform/redactUrl";
import type { EventProperties } from "./scrubEventProperties";

export type MixpanelClient = Pick<
  Mixpanel,
  "get_distinct_id" | "identify" | "register" | "time_event" | "track" | "track_pageview" | "unregister"
> & { people: Pick<Mixpanel["people"], "set" | "set_once"> };

export type StartMixpanel = (token: string, onLoaded: (client: MixpanelClient) => void) => Promise<void>;

/** The client adds the page's URL to every event, and URLs can sign somebody in. */
const ADDRESS_PROPERTIES = ["$current_url", "$referrer", "current_url_path", "current_url_search"];

function redactUrls(name: string, properties: EventProperties): [string, EventProperties] {
  const redacted = { ...properties };
  for (const key of ADDRESS_PROPERTIES) {
    const address = redacted[key];
    if (typeof address === "string") redacted[key] = redactUrl(address);
  }
  return [name, redacted];
}

/**
 * Waits for the first view, which needs the bandwidth and CPU more. It loads the core build: the
 * package's main entry carries a session recorder three times its size.
 */
export const startMixpanel: StartMixpanel = async (token, onLoaded) => {
  await bootLoader.settled;
  const { default: mixpanel } = await import("mixpanel-browser/dist/mixpanel-core.cjs");
  mixpanel.init(token, {
    api_host: "/mp",
    debug: false,
    hooks: { on_track: redactUrls },
    loaded: onLoaded,
    persistence: "localStorage",
    // Kept and sent outside of events, past the hook.
    save_referrer: false,
    track_pageview: false,
  });
};

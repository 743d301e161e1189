import type { Mixpanel } from "mixpanel-browser";
import { bootLoader } from "../platform/bootLoader";

export type MixpanelClient = Pick<
  Mixpanel,
  "get_distinct_id" | "identify" | "register" | "time_event" | "track" | "track_pageview" | "unregister"
> & { people: Pick<Mixpanel["people"], "set" | "set_once"> };

export type StartMixpanel = (token: string, onLoaded: (client: MixpanelClient) => void) => Promise<void>;

/**
 * Waits for the first view, which needs the line and the processor more. It takes the core build: the
 * package's main entry carries a session recorder three times its size.
 */
export const startMixpanel: StartMixpanel = async (token, onLoaded) => {
  await bootLoader.gone;
  const { default: mixpanel } = await import("mixpanel-browser/dist/mixpanel-core.cjs");
  mixpanel.init(token, {
    api_host: "/mp",
    debug: false,
    loaded: onLoaded,
    persistence: "localStorage",
    track_pageview: false,
  });
};

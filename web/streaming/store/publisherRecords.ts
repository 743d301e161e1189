import { browserStorage } from "../../platform/browserStorage";

/** A text that outlives the page, so that the next one can put right what this one left behind. */
function record(key: string) {
  return {
    read: () => browserStorage.read(key),
    write: (text: string | null) => browserStorage.write(key, text),
  };
}

/** The room whose seat is being given back and not known to be free yet. */
export const pendingStopRecord = record("publisher-stop-pending");
/** URL of the gateway that the presentation goes to. */
export const serverUrlRecord = record("publisher-server-url");

/** A text that outlives the page, so that the next one can put right what this one left behind. */
function record(key: string) {
  return {
    read(): string | null {
      try {
        return localStorage.getItem(key);
      } catch {
        return null;
      }
    },
    write(text: string | null): void {
      try {
        if (text === null) localStorage.removeItem(key);
        else localStorage.setItem(key, text);
      } catch {
        // Without storage the service frees the seat by itself, when no heartbeat comes.
      }
    },
  };
}

/** The room whose seat is being given back and not known to be free yet. */
export const pendingStopRecord = record("publisher-stop-pending");
/** Address of the gateway that the presentation goes to. */
export const serverUrlRecord = record("publisher-server-url");

import type { LocalOfferAnswer } from "../../../shared/desktopApi";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";

const log = createLogger("MiscHandlers");

const DEFAULT_CLIENT_ID = "local-preview";

/** Carries the signalling between the page's preview and the engine, a connection that never leaves the computer. */
export class LocalPreview {
  constructor(private readonly loadEngine: () => NativeEngine | null) {}

  async handleLocalOffer(sdp: string, clientId?: string): Promise<LocalOfferAnswer> {
    const engine = this.loadEngine();
    if (!engine?.handleLocalOffer) {
      const error = "V2 native addon not available";
      log.error("Handle local offer error:", error);
      return { error };
    }
    return new Promise((resolve) => {
      engine.handleLocalOffer?.(sdp, clientId || DEFAULT_CLIENT_ID, (error, reply = "") => {
        resolve(error ? { error: messageOf(error) } : parseReply(reply));
      });
    });
  }

  handleLocalIceCandidate(candidate: string, mid: string, lineIndex: number, id?: string): boolean {
    return this.handOver("handleLocalIceCandidate", "Error handling local ICE candidate:", (engine) =>
      engine.handleLocalIceCandidate?.(candidate, mid, lineIndex, id || DEFAULT_CLIENT_ID),
    );
  }

  handleLocalDisconnect(id?: string): boolean {
    return this.handOver("disconnectLocalClient", "Error disconnecting local client:", (engine) =>
      engine.disconnectLocalClient?.(id || DEFAULT_CLIENT_ID),
    );
  }

  private handOver(
    method: "handleLocalIceCandidate" | "disconnectLocalClient",
    failureText: string,
    call: (engine: NativeEngine) => unknown,
  ): boolean {
    const engine = this.loadEngine();
    if (!engine?.[method]) {
      log.error(`Native addon V2 or ${method} not available`);
      return false;
    }
    try {
      call(engine);
      return true;
    } catch (error) {
      log.error(failureText, error);
      return false;
    }
  }
}

function messageOf(error: unknown): string {
  const message = (error as { message?: unknown }).message;
  return message ? String(message) : errorText(error);
}

/** Older engines reply with the bare answer. */
function parseReply(reply: string): LocalOfferAnswer {
  try {
    const { answerSdp, connectionId } = JSON.parse(reply);
    return { answerSdp, connectionId };
  } catch (error) {
    log.error("Failed to parse response:", error);
    return { answerSdp: reply };
  }
}

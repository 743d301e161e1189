/*
 * Swaps the page's constructors for peer connections, sockets and workers with subclasses that
 * record each instance, and leaves a function on the window that a viewer calls later to count
 * those still in use.
 */
import type { Viewer } from "./restingFrame";

export interface OpenResources {
  connections: number;
  sockets: number;
  workers: number;
  media: number;
}

declare global {
  interface Window {
    countOpenResources(): OpenResources;
  }
}

/** Runs in a page before its own scripts. Notes what the page opens, so that a leak shows. */
export function watchResources(): void {
  let connections: RTCPeerConnection[] = [];
  let sockets: WebSocket[] = [];
  const workers = new Set<Worker>();
  // The native class is read for `extends` before the assignment replaces it, so `super` still
  // reaches the browser's own constructor.
  window.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(configuration?: RTCConfiguration) {
      super(configuration);
      connections.push(this);
    }
  };
  window.WebSocket = class extends WebSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      sockets.push(this);
    }
  };
  window.Worker = class extends Worker {
    constructor(url: string | URL, options?: WorkerOptions) {
      super(url, options);
      workers.add(this);
    }
    /**
     * Workers have no state to filter by later, so ending one here is what takes it off the count.
     */
    override terminate() {
      super.terminate();
      workers.delete(this);
    }
  };
  window.countOpenResources = () => {
    // What is closed must not be kept from the garbage collector.
    connections = connections.filter(({ signalingState }) => signalingState !== "closed");
    // Keeps connecting (0) and open (1) sockets; closing (2) and closed (3) ones drop out.
    sockets = sockets.filter(({ readyState }) => readyState <= WebSocket.OPEN);
    return {
      connections: connections.length,
      sockets: sockets.length,
      workers: workers.size,
      media: document.querySelectorAll("video, audio").length,
    };
  };
}

export const resourcesOf = (viewer: Viewer) => viewer.evaluate(() => window.countOpenResources(), undefined);

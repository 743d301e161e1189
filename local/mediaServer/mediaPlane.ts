import { openGatewayAccess } from "../gateway/gatewayAccess";
import type { Gateway } from "../gateway/startGateway";
import { openMediaServer } from "./openMediaServer";

/** What live video passes on its way to the viewers. A new version of the service leaves it running. */
export function openMediaPlane(given?: Gateway) {
  const gateway = openGatewayAccess(given);
  const mediaServer = openMediaServer(gateway.get);
  return {
    gateway,
    mediaServer,
    async stop() {
      mediaServer.stop();
      await gateway.stop();
    },
  };
}

export type MediaPlane = ReturnType<typeof openMediaPlane>;

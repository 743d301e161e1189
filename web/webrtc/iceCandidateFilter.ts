import {
  createIceFilterConfig,
  decideTrickleCandidate,
  filterSdpCandidates,
  type IceFilterConfig,
  type PcRole,
  parseIceCandidateAddress,
  partitionCandidates,
} from "../../src/shared/iceCandidateFilter";
import { gaConfigApi } from "../api/gaConfigApi";
import { browserStorage } from "../platform/browserStorage";
import { addBreadcrumb } from "../platform/crashReports";
import { atom, useAtom } from "../stores/sharedStore";

export type { IceFilterConfig, PcRole };
/** @public */
export {
  decideTrickleCandidate as gaFilterCandidate,
  filterSdpCandidates as filterGaSdpCandidates,
  parseIceCandidateAddress as candidateAddress,
  partitionCandidates as filterCandidates,
};

export const GA_FILTER_STORAGE_KEY = "tessavon.gaFilter";

export const PublishRoute = { DIRECT: "direct", GA: "ga" } as const;
export type PublishRoute = (typeof PublishRoute)[keyof typeof PublishRoute];

export const PUBLISH_ROUTE_OPTIONS = [
  {
    value: PublishRoute.DIRECT,
    label: "Direct (default)",
    description: "Publish straight to the media server over the public internet",
    isDefault: true,
  },
  {
    value: PublishRoute.GA,
    label: "Global Accelerator",
    description: "Publish via the AWS edge network (dev trial)",
    isDefault: false,
  },
] as const;

export function isGaFilterEnabled(): boolean {
  return browserStorage.read(GA_FILTER_STORAGE_KEY) === "on";
}

export function setGaFilterEnabled(on: boolean): void {
  browserStorage.write(GA_FILTER_STORAGE_KEY, on ? "on" : null);
}

export const publishRouteAtom = atom<PublishRoute>(
  isGaFilterEnabled() ? PublishRoute.GA : PublishRoute.DIRECT,
);

export function usePublishRoute(): { route: PublishRoute; setRoute: (route: PublishRoute) => void } {
  const [route, storeRoute] = useAtom(publishRouteAtom);
  const setRoute = (next: PublishRoute) => {
    storeRoute(next);
    setGaFilterEnabled(next === PublishRoute.GA);
  };
  return { route, setRoute };
}

export async function getGaFilterConfig(role: PcRole): Promise<IceFilterConfig> {
  const answer = await gaConfigApi.getGaConfig().catch(() => null);
  return createIceFilterConfig(role, { gaIp: answer?.gaAnycastIp, enabled: isGaFilterEnabled() });
}

export function logGaIceFilterActivated(config: IceFilterConfig, extra: Record<string, unknown> = {}): void {
  if (!config.enabled) return;
  try {
    addBreadcrumb({
      category: "janus.ice-filter",
      level: "info",
      message: `GA ICE filter activated (${config.role})`,
      data: { gaIp: config.gaIp, role: config.role, ...extra },
    });
  } catch {
    // A crash reporter that fails must not end a connection.
  }
}

/**
 * Behind the accelerator a media server names other addresses than its own, so its answer is left unchanged.
 */
export function filterWhipAnswerCandidates(
  answerSdp: string,
  serverAddress: string,
): { sdp: string; usingGA: boolean } {
  const addresses = answerSdp
    .split(/\r?\n/)
    .filter((line) => line.startsWith("a=candidate:"))
    .map(parseIceCandidateAddress);
  return {
    sdp: answerSdp,
    usingGA: addresses.some((address) => address !== "" && address !== serverAddress),
  };
}

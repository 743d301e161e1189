import type { wifiConnections } from "systeminformation";
import type { WiFiInfo } from "../../../shared/desktopApi";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";

const log = createLogger("NetworkHandlers");

type Connection = Partial<Awaited<ReturnType<typeof wifiConnections>>[number]>;

const isWithin = (value: number, from: number, to: number): boolean => value >= from && value <= to;

/** A known frequency decides alone: channel numbers repeat from band to band. */
export function bandOf(frequency: number | null, channel: number | null): WiFiInfo["band"] {
  if (frequency) {
    if (isWithin(frequency, 2400, 2500)) return "2.4GHz";
    return isWithin(frequency, 5000, 6000) ? "5GHz" : null;
  }
  if (!channel) return null;
  if (isWithin(channel, 1, 14)) return "2.4GHz";
  return isWithin(channel, 36, 165) ? "5GHz" : null;
}

const notConnected = (error: string): WiFiInfo => ({
  connected: false,
  ssid: null,
  band: null,
  frequency: null,
  channel: null,
  signalStrength: null,
  error,
});

/** The current Wi-Fi connection, as reported by the operating system. */
export async function handleGetWiFiInfo(listConnections: () => Promise<Connection[]>): Promise<WiFiInfo> {
  try {
    log.debug("Getting WiFi info...");
    const [connection] = await listConnections();
    if (!connection) {
      log.warn("No active WiFi connection found");
      return notConnected("Not connected to WiFi");
    }
    const frequency = connection.frequency || null;
    const channel = connection.channel || null;
    const found = {
      ssid: connection.ssid || null,
      band: bandOf(frequency, channel),
      channel,
      frequency,
      signalStrength: connection.signalLevel || null,
    };
    log.debug("WiFi info result:", found);
    return {
      connected: true,
      ...found,
      bssid: connection.bssid || null,
      security: connection.security || null,
      raw: connection,
    };
  } catch (error) {
    log.error("Failed to get WiFi info:", error);
    return notConnected(errorText(error));
  }
}

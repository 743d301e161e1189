/*
 * Runs in the pages that the local service serves, before their own scripts. Debian's browsers have no Widevine,
 * so this lends them their own ClearKey under that name. The application knows nothing of it.
 */

/** What this browser chose on the local service's page. */
declare const KEY_SYSTEM: "software" | "hardware" | "none";

const KEY_ID_BYTES = 16;

const withoutRobustness = (capabilities: MediaKeySystemMediaCapability[] | undefined) =>
  capabilities?.map((capability) => ({ ...capability, robustness: "" }));

const asksForHardware = ({ videoCapabilities }: MediaKeySystemConfiguration) =>
  videoCapabilities?.some(({ robustness }) => robustness?.startsWith("HW_"));

if ("requestMediaKeySystemAccess" in navigator) {
  const requestAccess = navigator.requestMediaKeySystemAccess.bind(navigator);
  navigator.requestMediaKeySystemAccess = async (keySystem, asked) => {
    const configurations = [...asked];
    if (keySystem !== "com.widevine.alpha") return requestAccess(keySystem, configurations);
    if (KEY_SYSTEM === "none" || (KEY_SYSTEM === "software" && configurations.some(asksForHardware))) {
      throw new DOMException("Unsupported keySystem or supportedConfigurations.", "NotSupportedError");
    }
    return requestAccess(
      "org.w3.clearkey",
      configurations.map((configuration) => ({
        ...configuration,
        initDataTypes: ["keyids", "cenc"],
        persistentState: "optional",
        distinctiveIdentifier: "optional",
        videoCapabilities: withoutRobustness(configuration.videoCapabilities),
        audioCapabilities: withoutRobustness(configuration.audioCapabilities),
      })),
    );
  };

  const { generateRequest } = MediaKeySession.prototype;
  // ClearKey cannot read a Widevine header; the local service's ends in the key id.
  MediaKeySession.prototype.generateRequest = function (_type, header) {
    const bytes = ArrayBuffer.isView(header)
      ? new Uint8Array(header.buffer, header.byteOffset, header.byteLength)
      : new Uint8Array(header);
    const base64 = btoa(String.fromCharCode(...bytes.slice(-KEY_ID_BYTES)));
    const kid = base64.replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");
    return generateRequest.call(this, "keyids", new TextEncoder().encode(JSON.stringify({ kids: [kid] })));
  };
}

export {};

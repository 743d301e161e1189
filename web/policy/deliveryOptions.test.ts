import { expect, test } from "vitest";
import {
  combineOptionStates,
  DELIVERY_OPTIONS,
  type DeliveryContext,
  type DeliveryOption,
  deliveryOptionStates,
  type OptionState,
  pickDeliveryOption,
  securityFlagsForDam,
  securityFlagsForOption,
} from "./deliveryOptions";

const off: DeliveryContext = { drm: false, forensic: false, drmEnforced: false, forensicEnforced: false };
const realTime: DeliveryOption[] = ["file-webrtc", "screen-webrtc", "premiere"];
const buffered: DeliveryOption[] = [
  "file-s3",
  "file-mediapackage",
  "cloud-storage-s3",
  "cloud-storage-mediapackage",
];

test.each<
  [rule: string, context: Partial<DeliveryContext>, blocked: DeliveryOption[], as: OptionState["status"]]
>([
  ["unprotected, all are open", {}, [], "disabled"],
  ["DRM closes what is not buffered", { drm: true }, [...realTime, "miris"], "disabled"],
  ["enforced DRM hides it", { drm: true, drmEnforced: true }, [...realTime, "miris"], "hidden"],
  [
    "DRM closes buffering that is not offered",
    { drm: true, entitlements: { mediaPackage: false, drmBufferedScreenshare: false } },
    [...realTime, "miris", "file-mediapackage", "cloud-storage-mediapackage", "buffered-screenshare"],
    "disabled",
  ],
  [
    "the watermark closes what is not in real time",
    { forensic: true },
    [...buffered, "miris", "buffered-screenshare"],
    "disabled",
  ],
  [
    "except a screenshare that can carry it",
    { forensic: true, forensicEnforced: true, entitlements: { forensicScreenshare: true } },
    [...buffered, "miris"],
    "hidden",
  ],
])("%s", (_rule, context, blocked, as) => {
  const states = deliveryOptionStates({ ...off, ...context });
  const closed = DELIVERY_OPTIONS.filter((option) => states[option].status !== "available");
  expect(closed.sort()).toEqual([...blocked].sort());
  expect(closed.every((option) => states[option].status === as)).toBe(true);
});

const available: OptionState = { status: "available" };
const disabled: OptionState = { status: "disabled", reason: "no" };
const hidden: OptionState = { status: "hidden" };

test("takes the preferred way while it is available, else another one, else shows the reason", () => {
  expect(pickDeliveryOption(true, available, available)?.option).toBe("buffered");
  expect(pickDeliveryOption(true, available, disabled)?.option).toBe("webrtc");
  expect(pickDeliveryOption(true, disabled, disabled)).toEqual({ option: "buffered", state: disabled });
  expect(pickDeliveryOption(false, hidden, hidden)).toBeNull();
  expect(combineOptionStates([hidden, disabled, available])).toBe(available);
  expect(combineOptionStates([hidden, disabled])).toBe(disabled);
});

test("starts a presentation with one protection at most, and only with one that it supports", () => {
  const flags = (option: DeliveryOption, drm: boolean, forensic: boolean) =>
    securityFlagsForOption(option, { drm, forensic, entitlements: { forensicScreenshare: true } });
  expect(flags("buffered-screenshare", true, true)).toEqual({
    drmEnabled: true,
    forensicWatermarkEnabled: false,
  });
  expect(flags("screen-webrtc", true, true)).toEqual({ drmEnabled: false, forensicWatermarkEnabled: true });
  expect(flags("miris", true, true)).toEqual({ drmEnabled: false, forensicWatermarkEnabled: false });
  expect(securityFlagsForDam("box", true)).toEqual({ drmEnabled: true, forensicWatermarkEnabled: false });
  expect(securityFlagsForDam("mediapackage", true)).toEqual({ forensicWatermarkEnabled: false });
});

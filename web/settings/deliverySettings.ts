import {
  FILE_BUFFER_MODE_DESCRIPTIONS,
  FILE_BUFFER_MODE_LABELS,
  FileBufferMode,
  SCREENSHARE_BUFFER_MODE_DESCRIPTIONS,
  SCREENSHARE_BUFFER_MODE_LABELS,
  type ScreenshareBufferMode,
} from "../policy/bufferModes";
import { type DeliveryContext, type DeliveryOption, deliveryOptionState } from "../policy/deliveryOptions";
import type { SelectOption } from "../ui/SingleSelect";

const FILE_DELIVERY: Record<FileBufferMode, DeliveryOption> = {
  s3: "file-s3",
  mediapackage: "file-mediapackage",
  manual: "file-webrtc",
};

const SCREENSHARE_DELIVERY: Record<ScreenshareBufferMode, DeliveryOption> = {
  buffer: "buffered-screenshare",
  never: "screen-webrtc",
};

/** Without what the organisation rules out; what the presenter's own choice rules out says so. */
function withProtection<Value extends string>(
  options: readonly SelectOption<Value>[],
  delivery: Record<Value, DeliveryOption>,
  context: DeliveryContext,
): SelectOption<Value>[] {
  return options.flatMap((option) => {
    const state = deliveryOptionState(delivery[option.value], context);
    if (state.status === "hidden") return [];
    return [state.status === "disabled" ? { ...option, disabled: true, description: state.reason } : option];
  });
}

export function fileBufferOptions(
  offered: readonly FileBufferMode[],
  context: DeliveryContext,
  defaultMode?: FileBufferMode,
): SelectOption<FileBufferMode>[] {
  const modes = [...offered.filter((mode) => mode !== FileBufferMode.MANUAL), FileBufferMode.MANUAL];
  const options = modes.map((value) => ({
    value,
    label: FILE_BUFFER_MODE_LABELS[value],
    description: FILE_BUFFER_MODE_DESCRIPTIONS[value],
    isDefault: value === defaultMode,
  }));
  return withProtection(options, FILE_DELIVERY, context);
}

export function screenshareBufferOptions(
  offered: readonly ScreenshareBufferMode[],
  context: DeliveryContext,
): SelectOption<ScreenshareBufferMode>[] {
  const options = offered.map((value) => ({
    value,
    label: SCREENSHARE_BUFFER_MODE_LABELS[value],
    description: SCREENSHARE_BUFFER_MODE_DESCRIPTIONS[value],
  }));
  return withProtection(options, SCREENSHARE_DELIVERY, context);
}

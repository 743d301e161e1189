import { compactProps } from "./compactProps";
import { MixpanelEvent } from "./events";
import type { EventProperties } from "./scrubEventProperties";
import { mixpanelService } from "./service";

/** The step at which a publish failed, carried by its error up to where the failure is reported. */
export type PublishFailureTag = { stage: string; roomId?: string | number | null };

const FAILURE_TAG_KEY = "__publishFailure";

/** The first tag stays: it was set nearest to the failure. */
export function tagPublishFailure(error: unknown, tag: PublishFailureTag): void {
  if (typeof error !== "object" || error === null || !Object.isExtensible(error)) return;
  if (!(FAILURE_TAG_KEY in error)) Object.assign(error, { [FAILURE_TAG_KEY]: tag });
}

export function getPublishFailureTag(error: unknown): PublishFailureTag | undefined {
  return typeof error === "object" && error !== null && FAILURE_TAG_KEY in error
    ? (error[FAILURE_TAG_KEY] as PublishFailureTag)
    : undefined;
}

export function trackPublishFailure(props: EventProperties): void {
  const { roomId } = props;
  mixpanelService.track(
    MixpanelEvent.DesktopPublishingFailure,
    compactProps({ ...props, roomId: roomId == null ? undefined : String(roomId) }),
  );
}

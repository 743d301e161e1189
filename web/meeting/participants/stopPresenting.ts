import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";

/** For somebody who may no longer present. What could end a presentation is loaded only for presenters. */
export async function stopPresenting(): Promise<void> {
  if (!sharedStore.get(isPresentationUnderWayAtom)) return;
  try {
    const { streaming } = await import("../../streaming/streaming");
    await streaming.stopStreaming();
  } catch (error) {
    console.error("[useParticipantsSync] Failed to stop streaming after permission revoke:", error);
  }
}

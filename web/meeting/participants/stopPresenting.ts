import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";

/** Ends this page's presentation, if there is one. What could end it is loaded only for presenters. Never rejects. */
export async function stopPresenting(failureText: string): Promise<void> {
  if (!sharedStore.get(isPresentationUnderWayAtom)) return;
  try {
    const { streaming } = await import("../../streaming/streaming");
    await streaming.stopStreaming();
  } catch (error) {
    console.error(failureText, error);
  }
}

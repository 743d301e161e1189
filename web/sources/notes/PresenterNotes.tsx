import { useEffect, useRef } from "react";
import { browserStorage } from "../../platform/browserStorage";
import { heldRoomAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { ANNOTATION_PROVIDER_NAMES, NOTES_TO_TOOL_KEY } from "../../stores/vocabulary";
import { toast } from "../../ui/toast";
import {
  type AnnotationTarget,
  annotationTargetAtom,
  annotationWritebackEnabledAtom,
  sourceAnnotationsEnabledAtom,
  useAnnotationWritebackAvailable,
} from "./annotationTarget";
import { registerForDrawings, saveRequestedDrawings } from "./saveDrawings";
import { shareComments } from "./shareComments";

type Exchange = (roomId: string, target: AnnotationTarget, signal: AbortSignal) => void;

/** Runs an exchange for as long as this page presents a review tool's file and the switch is on. */
function useNotesExchange(isOn: boolean, exchange: Exchange): void {
  const roomId = useAtomValue(publisherRoomIdAtom);
  const { provider, assetId, streamName = "" } = useAtomValue(annotationTargetAtom) ?? {};
  const isActive = useAnnotationWritebackAvailable() && isOn;
  useEffect(() => {
    if (!isActive || !roomId || !provider || !assetId) return;
    const ending = new AbortController();
    exchange(roomId, { provider, assetId, streamName }, ending.signal);
    return () => ending.abort();
  }, [isActive, roomId, provider, assetId, streamName, exchange]);
}

const register: Exchange = (roomId, { provider }, signal) =>
  registerForDrawings({ roomId, provider }, signal);

function usePresenterAnnotationWriteback(): void {
  useNotesExchange(useAtomValue(annotationWritebackEnabledAtom), register);
  // Whatever the switch says by now: the drawing was made while it was on.
  useEffect(() => saveRequestedDrawings(), []);
}

/** Drawings that aren't saved look like those that are. Told once in a presentation, until the switch has been used. */
function useUnsavedDrawingsNotice(): void {
  const held = useAtomValue(heldRoomAtom);
  // Another page or computer has a switch of its own.
  const isPresenting = held !== null && !held.isElsewhere;
  const provider = useAtomValue(annotationTargetAtom)?.provider;
  const isAvailable = useAnnotationWritebackAvailable();
  const isKnown = useRef(false);
  useEffect(() => {
    if (!isPresenting) isKnown.current = false;
    else if (isAvailable && provider && !isKnown.current) {
      isKnown.current = true;
      if (browserStorage.read(NOTES_TO_TOOL_KEY) !== null) return;
      toast.info(`Annotations on this film aren't saved to ${ANNOTATION_PROVIDER_NAMES[provider]}`);
    }
  }, [isPresenting, isAvailable, provider]);
}

/** The invisible part of a presenter's page that exchanges notes with the review tool. */
export default function PresenterNotes() {
  usePresenterAnnotationWriteback();
  useUnsavedDrawingsNotice();
  useNotesExchange(useAtomValue(sourceAnnotationsEnabledAtom), shareComments);
  return null;
}

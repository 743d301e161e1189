import { useEffect } from "react";
import { useAtomValue } from "../../stores/sharedStore";
import { publisherRoomIdAtomRead } from "../../streaming/store/streamingState";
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
  const roomId = useAtomValue(publisherRoomIdAtomRead);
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

function usePresenterSourceAnnotations(): void {
  useNotesExchange(useAtomValue(sourceAnnotationsEnabledAtom), shareComments);
}

function AnnotationWritebackHost() {
  usePresenterAnnotationWriteback();
  return null;
}

function SourceAnnotationsHost() {
  usePresenterSourceAnnotations();
  return null;
}

/** The invisible part of a presenter's page that exchanges notes with the review tool. */
export default function PresenterNotes() {
  return (
    <>
      <AnnotationWritebackHost />
      <SourceAnnotationsHost />
    </>
  );
}

import { useQuery } from "@tanstack/react-query";
import { annotationsApi } from "../../api/annotationsApi";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { onNextUser } from "../../stores/formerUser";
import { userAtom } from "../../stores/identityState";
import { presentedSourceAtom, shownSourceAtom } from "../../stores/presentation";
import type { SelectedSource } from "../../stores/selectedSource";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { storedSwitch } from "../../stores/storedSwitch";
import { type AnnotationProvider, isAnnotationProvider, NOTES_TO_TOOL_KEY } from "../../stores/vocabulary";

/** The review tool's file that the presenter shows. */
export interface AnnotationTarget {
  provider: AnnotationProvider;
  /** The file's id in the tool. */
  assetId: string;
  streamName: string;
}

/** A tool's file that is presented from a channel still belongs to the tool. */
export function annotationTargetOf(source: SelectedSource | null): AnnotationTarget | null {
  if (source?.type !== "dam" || !source.damFile) return null;
  const { damType, assetId, sourceDamType, sourceAssetId, name: streamName } = source.damFile;
  if (isAnnotationProvider(damType)) return { provider: damType, assetId, streamName };
  if (!isAnnotationProvider(sourceDamType) || !sourceAssetId) return null;
  return { provider: sourceDamType, assetId: sourceAssetId, streamName };
}

/** Of the file that viewers see: only there are notes exchanged. */
export const annotationTargetAtom = atom((get) => annotationTargetOf(get(presentedSourceAtom)));
export const shownAnnotationTargetAtom = atom((get) => annotationTargetOf(get(shownSourceAtom)));

/** For every provider and workspace. */
export const annotationWritebackEnabledAtom = storedSwitch(NOTES_TO_TOOL_KEY, false);

/**
 * Holds until the presentation ends, and over no reload: the next one may be for a client. Before a presentation it
 * belongs to the selected file.
 */
export const sourceAnnotationsEnabledAtom = atom(false);
export const SEEN_BY_ALL_TEXT = "Everybody in the meeting sees them.";
const endSharing = () => sharedStore.set(sourceAnnotationsEnabledAtom, false);
onNextUser(endSharing);
const isPresentedAtom = atom((get) => get(publisherRoomIdAtom) !== null);
sharedStore.sub(isPresentedAtom, () => sharedStore.get(isPresentedAtom) || endSharing());
const shownAssetAtom = atom((get) => get(shownAnnotationTargetAtom)?.assetId);
sharedStore.sub(shownAssetAtom, () => sharedStore.get(isPresentedAtom) || endSharing());

/** Whether the service exchanges notes with review tools. Asked once in the page's life. */
export function useAnnotationWritebackAvailable(): boolean {
  const isSignedIn = useAtomValue(userAtom) !== null;
  const { data = false } = useQuery({
    queryKey: ["annotation-writeback-availability"],
    queryFn: annotationsApi.isWritebackEnabled,
    enabled: isSignedIn,
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: Number.POSITIVE_INFINITY,
    retry: false,
  });
  return isSignedIn && data;
}

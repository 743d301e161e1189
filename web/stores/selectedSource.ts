import { baseFileName } from "../lib/fileNames";
import { atom } from "./sharedStore";
import { DamType, type PlaybackMode, type SourceType, type StorageOwner } from "./vocabulary";

/** A buffered or cloud-storage file; for a channel `assetId` is the channel's id. */
export interface SelectedDamFile {
  assetId: string;
  name: string;
  damType: DamType;
  /** Milliseconds since the epoch. What is on air by then is withdrawn when it ends. */
  expiresAt?: number;
  /** Seconds. */
  metadataDuration?: number;
  createdAt?: string | number;
  /** The storage and asset that a channel's copy was made from. */
  sourceDamType?: DamType;
  sourceAssetId?: string;
  playbackMode?: PlaybackMode;
  storage?: StorageOwner;
  /** False when there is no encrypted copy of it. */
  drmProtected?: boolean;
}

const dateOf = ({ createdAt }: SelectedDamFile) => (createdAt ? new Date(createdAt).getTime() : Number.NaN);

/** Whether two copies of cloud files were made from different versions, as far as both dates are known. */
export const isOtherCut = (one: SelectedDamFile, other: SelectedDamFile): boolean =>
  one.damType !== DamType.LOCAL &&
  other.damType !== DamType.LOCAL &&
  Math.abs(dateOf(one) - dateOf(other)) > 0;

/** As far as is known. A cloud file that is prepared again keeps its id. */
export function isSameCopy(one: SelectedDamFile, other: SelectedDamFile): boolean {
  const isProtectionKnown = one.drmProtected !== undefined && other.drmProtected !== undefined;
  if (isProtectionKnown && one.drmProtected !== other.drmProtected) return false;
  return one.assetId === other.assetId && !isOtherCut(one, other);
}

/** The provider's id of a cloud file, also when a channel is presented in its place. */
export const providerIdOf = ({ sourceAssetId, assetId }: SelectedDamFile): string => sourceAssetId ?? assetId;

/** What each kind of source is chosen by. */
interface SourceFields {
  screen: { displayId?: number };
  window: { windowId?: number };
  premiere: object;
  /** Absolute path on this machine. */
  file: { filePath?: string };
  dam: { damFile: SelectedDamFile };
  miris: {
    mirisAssetUuid: string;
    mirisAssetName?: string;
    /** Viewers share the orientation of the model. */
    mirisSharedOrientationControl?: boolean;
  };
  screenshare: object;
}

interface SourceLook {
  thumbnailUrl?: string;
  vttUrl?: string;
  /** Bytes. */
  fileSize?: number;
  screenDisplayName?: string;
  /** Icon URL of the window's application. */
  icon?: string;
  windowTitle?: string;
}

type FieldName = { [Type in SourceType]: keyof SourceFields[Type] }[SourceType];

/** The fields of the other kinds may be read, and are never there. */
type SourceOf<Type extends SourceType> = { type: Type } & SourceFields[Type] & {
    [Name in Exclude<FieldName, keyof SourceFields[Type]>]?: undefined;
  } & SourceLook;

/** What the presenter has chosen to show; it stays chosen between two presentations. */
export type SelectedSource = { [Type in SourceType]: SourceOf<Type> }[SourceType];

/** The ways in which a page gets a source to the viewers. */
export type PipelineName = "engine" | "browser" | "screenshare" | "detached" | "buffered" | "scene";

/** Who presents which source. The browser and the detached window present what was chosen in their own pickers. */
const PIPELINE_OF = {
  screen: "engine",
  window: "engine",
  premiere: "engine",
  file: "engine",
  dam: "buffered",
  miris: "scene",
  screenshare: "screenshare",
} as const satisfies Record<SourceType, PipelineName>;
export type SelectedPipeline = (typeof PIPELINE_OF)[SourceType];

export const pipelineOf = ({ type }: SelectedSource): SelectedPipeline => PIPELINE_OF[type];

/** What tells a source from others of its kind. */
const ID_OF: Record<SourceType, (source: SelectedSource) => string | undefined> = {
  screen: ({ displayId }) => (displayId === undefined ? undefined : `d${displayId}`),
  window: ({ windowId }) => (windowId === undefined ? undefined : `w${windowId}`),
  premiere: () => undefined,
  file: ({ filePath }) => filePath,
  dam: ({ damFile }) => damFile?.assetId,
  miris: ({ mirisAssetUuid }) => mirisAssetUuid,
  screenshare: () => undefined,
};

/** The same for a source as long as it is the same one, whatever else becomes known of it. */
export function sourceKey(source: SelectedSource | null): string | null {
  if (!source) return null;
  const id = ID_OF[source.type](source);
  return id === undefined ? source.type : `${source.type}:${id}`;
}

export const isSameSource = (one: SelectedSource, other: SelectedSource): boolean =>
  sourceKey(one) === sourceKey(other);

export const selectedSourceAtom = atom<SelectedSource | null>(null);
export const selectedSourceTypeAtom = atom((get) => get(selectedSourceAtom)?.type ?? "");

/** Scenes have no name where the service lists none. */
export const sceneNameOf = ({ mirisAssetName, mirisAssetUuid }: SelectedSource): string =>
  mirisAssetName?.trim() || mirisAssetUuid || "3D asset";

/** The name of a real-time or buffered file; null for any other source. */
export function fileNameOf(source: SelectedSource | null): string | null {
  if (source?.type === "file") return baseFileName(source.filePath);
  return source?.damFile?.name || null;
}

/** Whether it is the real-time file that lies there. */
export const isRealTimeFile = (source: SelectedSource | null, path: string | undefined): boolean =>
  source?.type === "file" && path !== undefined && source.filePath === path;

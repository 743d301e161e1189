import { queryOptions, type UseQueryResult, useQueries, useQuery } from "@tanstack/react-query";
import type { DamBrowseItem, PreparedDamFile, PreparedFilesMode } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { FileBufferMode } from "../../../policy/bufferModes";
import { fileBufferModeAtom } from "../../../policy/bufferState";
import { STORAGE_PROVIDERS } from "../../../stores/cloudProviders";
import { queryClient } from "../../../stores/queryClient";
import { atom, sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { isSameContent } from "../../../stores/uploadRules";
import type { StorageProvider } from "../../../stores/vocabulary";
import { currentOrganizationIdAtom } from "../../../stores/workspaceState";

const PREPARED_FILES_KEY = "prepared-files";
const PREPARED_FILES_STALE_MS = 15_000;

/** How cloud files are prepared now: only a channel is a delivery of its own, everything else plays from storage. */
export const preparationModeAtom = atom(
  (get): PreparedFilesMode =>
    get(fileBufferModeAtom) === FileBufferMode.MEDIAPACKAGE ? "mediapackage" : "s3",
);

interface PreparedFilesQuery {
  mode: PreparedFilesMode;
  organizationId: string | null;
}

/**
 * Every list of a provider's files shares one cache. The copies lie at the service: they are asked for also while the
 * provider's own session has ended.
 */
const preparedFilesQuery = (damType: StorageProvider, { mode, organizationId }: PreparedFilesQuery) =>
  queryOptions({
    queryKey: [PREPARED_FILES_KEY, damType, mode, organizationId],
    queryFn: () => damApi.getPreparedFiles(damType, mode),
    staleTime: PREPARED_FILES_STALE_MS,
    gcTime: 300_000,
    refetchOnMount: true,
  });

/** The files of one provider that are ready to present. */
export function usePreparedFiles(damType: StorageProvider) {
  const mode = useAtomValue(preparationModeAtom);
  const organizationId = useAtomValue(currentOrganizationIdAtom);
  return useQuery(preparedFilesQuery(damType, { mode, organizationId }));
}

const combineLists = (queries: UseQueryResult<PreparedDamFile[]>[]) => ({
  files: queries.flatMap(({ data }) => data ?? []),
  isLoading: queries.some(({ isLoading }) => isLoading),
});

/** Rejects when the service can't be reached, also while the browser reports no network. */
export const fetchPreparedFiles = (damType: StorageProvider, mode = sharedStore.get(preparationModeAtom)) =>
  queryClient.fetchQuery({
    ...preparedFilesQuery(damType, { mode, organizationId: sharedStore.get(currentOrganizationIdAtom) }),
    networkMode: "always",
  });

/** Those of all providers. */
export function useAllPreparedFiles() {
  const mode = useAtomValue(preparationModeAtom);
  const organizationId = useAtomValue(currentOrganizationIdAtom);
  return useQueries({
    queries: STORAGE_PROVIDERS.map((damType) => preparedFilesQuery(damType, { mode, organizationId })),
    combine: combineLists,
  });
}

/** Whether a copy can be presented for a file as it lies at the provider now. A new version can keep its id. */
export function isCopyOf(copy: PreparedDamFile, file: DamBrowseItem, isDrmOn: boolean): boolean {
  if (copy.assetId !== file.id || (isDrmOn && copy.drmProtected === false)) return false;
  const factsOf = ({ name, fileSize: size, createdAt }: DamBrowseItem | PreparedDamFile) => {
    const modifiedAt = createdAt ? new Date(createdAt).getTime() : Number.NaN;
    return { name, size, modifiedAt: Number.isNaN(modifiedAt) ? undefined : modifiedAt };
  };
  return isSameContent(factsOf(copy), factsOf(file)) !== false;
}

/** Resolves when the lists that are shown have been read anew. */
export const refreshPreparedFiles = (damType?: StorageProvider) =>
  queryClient.invalidateQueries({ queryKey: damType ? [PREPARED_FILES_KEY, damType] : [PREPARED_FILES_KEY] });

/** A prepared copy, as the service is asked to remove it. */
export interface PreparedCopy {
  damType: StorageProvider;
  assetId: string;
  /** The channel that holds the copy, and is presented in the file's place. */
  mediaPackageChannelId?: string;
}

export const presentedIdOf = ({ mediaPackageChannelId, assetId }: Omit<PreparedCopy, "damType">) =>
  mediaPackageChannelId || assetId;

/** Whether viewers see the file, or a channel that holds a copy of it; `isOnAir` is from `isFileOnAirAtom`. */
export const isCloudFileOnAir = (
  isOnAir: (assetId: string) => boolean,
  fileId: string,
  copies: readonly PreparedDamFile[],
): boolean =>
  isOnAir(fileId) || copies.some((copy) => copy.assetId === fileId && isOnAir(presentedIdOf(copy)));

/** Takes a file off every list at once. Returns the function that puts it back. */
export function hidePreparedFile(copy: PreparedCopy): () => void {
  const queryKey = [PREPARED_FILES_KEY, copy.damType];
  const former = queryClient.getQueriesData<PreparedDamFile[]>({ queryKey });
  queryClient.setQueriesData<PreparedDamFile[]>({ queryKey }, (files) =>
    files?.filter((file) => presentedIdOf(file) !== presentedIdOf(copy)),
  );
  return () => {
    for (const [key, files] of former) queryClient.setQueryData(key, files);
  };
}

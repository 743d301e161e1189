import { normalizeName } from "../../lib/fileNames";
import { preparedLocalFileNamesAtom } from "../../stores/localFiles";
import { useAtomValue } from "../../stores/sharedStore";

/** Whether the user has films that are stored whole, and their names as `normalizeName` writes them. */
export function usePreparedLocalFiles(enabled: boolean) {
  const names = useAtomValue(preparedLocalFileNamesAtom);
  return {
    hasReadyFiles: enabled && names.length > 0,
    preparedNames: new Set(enabled ? names.map(normalizeName) : []),
  };
}

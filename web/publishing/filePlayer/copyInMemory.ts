import { errorMessage } from "../../lib/errorMessage";

/** A browser may keep that much for a page without writing it to the disk. */
const LARGEST_COPY_BYTES = 200_000_000;
/** The presenter waits for the start meanwhile. */
const LONGEST_COPY_MS = 2_000;

/**
 * Browsers read no file that was changed after it was picked, and the next export of a shot overwrites it while it is
 * presented. A copy plays on. Resolves with the file itself if that is too large, or its drive too slow.
 */
export async function copyInMemory(file: File): Promise<File> {
  if (file.size > LARGEST_COPY_BYTES) return file;
  const { name, type, lastModified } = file;
  const signal = AbortSignal.timeout(LONGEST_COPY_MS);
  const url = URL.createObjectURL(file);
  try {
    // A fetch copies outside of the page's thread, which is quicker. Firefox's shares the file.
    const response = navigator.userAgent.includes("Firefox/")
      ? new Response(file.stream().pipeThrough(new TransformStream(), { signal }))
      : await fetch(url, { signal });
    return new File([await response.blob()], name, { type, lastModified });
  } catch (error) {
    console.info("[WebFilePlayer] The file is read while it plays:", errorMessage(error));
    return file;
  } finally {
    URL.revokeObjectURL(url);
  }
}

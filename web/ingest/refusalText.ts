import { errorMessage } from "../lib/errorMessage";
import { UnsupportedCodecError } from "../media/chunks/ingestVerdict";
import { UnsupportedFormatError } from "../media/container/sourceAnalysisError";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { drmActiveAtom } from "../policy/securityState";
import { sharedStore } from "../stores/sharedStore";

/** Why a film can't be buffered. The desktop app plays formats that the page can't convert; DRM needs a buffered film. */
export function refusalText(error: unknown): string {
  const isFormat = error instanceof UnsupportedFormatError || error instanceof UnsupportedCodecError;
  const canPlay = isFormat && getDesktopBridge() && !sharedStore.get(drmActiveAtom);
  return canPlay ? `${errorMessage(error)}\nYou can also present it in real time.` : errorMessage(error);
}

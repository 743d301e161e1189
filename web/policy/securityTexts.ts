export const DRM_DESCRIPTION =
  "Encrypts your presentation and requires a licence to play, so only authorized viewers can watch.";
export const DRM_BUFFERING_NOTE =
  "Note: DRM requires buffering. It is supported for buffered video files and buffered screenshare; real-time streaming options are unavailable while DRM is on.";
export const HARDWARE_DRM_NOTE =
  "Note: Available for Safari on macOS and Chrome/Edge on Windows with supported hardware. Viewers on other browsers or setups will be unable to view the stream. DRM requires buffering and can't be used at the same time as forensic watermarking.";
export const FORENSIC_REALTIME_ONLY_NOTE =
  "Note: Forensic watermarking is only supported for real-time streams. Buffered files, cloud storage and buffered screenshare are unavailable while it is on, and guests must sign in to watch.";
export const FORENSIC_BUFFERED_SCREENSHARE_NOTE =
  "Note: Forensic watermarking is supported for real-time streams and buffered screenshare. Buffered files and cloud storage are unavailable while it is on, and guests must sign in to watch.";
export const NEXT_PRESENTATION_NOTE =
  "Changes apply from your next presentation. A presentation that is already live is not affected.";
export const SET_BY_ORGANIZATION_TEXT = "Set by your organization";
export const DRM_TURNS_ON_BUFFERING_NEXT_TEXT =
  "DRM protection requires secure buffered streaming, so buffered streaming will be turned on from your next presentation. Forensic watermarking will be turned off.";
export const DRM_TURNS_ON_BUFFERING_TEXT =
  "DRM protection requires secure buffered streaming, so buffered streaming will be turned on. Forensic watermarking will be turned off.";
/** For one of these two while the watermark is off anyway. */
export const withoutForensicEnd = (text: string) =>
  text.replace(" Forensic watermarking will be turned off.", "");
export const FORENSIC_TURNS_OFF_DRM_TEXT =
  "Forensic watermarking requires real-time streaming and is not supported for buffered or cloud files. DRM will be turned off. It applies from your next presentation.";
/** The same where DRM is off, or was just turned off. */
export const FORENSIC_NEEDS_REAL_TIME_TEXT = FORENSIC_TURNS_OFF_DRM_TEXT.replace(
  " DRM will be turned off.",
  "",
);
/** With the forensic watermark on. */
export const GUESTS_SIGN_IN_TEXT = "Guests must sign in to watch.";
export const TURN_OFF_DRM_TEXT = "Turn off DRM to use this";
export const DRM_ORG_REQUIRED_TEXT =
  "Real-time files can't be presented while your organization requires DRM.";
export const TURN_OFF_FORENSIC_TEXT = "Turn off forensic watermarking to use this";
export const UPLOADED_WITHOUT_DRM_TEXT =
  "Uploaded without DRM. Re-upload with DRM on to present it protected.";
export const PREPARED_WITHOUT_DRM_TEXT =
  "Prepared without DRM. Prepare it again with DRM on to present it protected.";
export const NO_PROTECTED_PREVIEW_TEXT = "Preview is not available for DRM-protected files";
export const CHECKING_SECURITY_TEXT = "Checking security settings…";
export const NOT_AVAILABLE_TEXT = "Not available";

export function forensicNote(bufferedScreenshareSupported: boolean): string {
  return bufferedScreenshareSupported ? FORENSIC_BUFFERED_SCREENSHARE_NOTE : FORENSIC_REALTIME_ONLY_NOTE;
}

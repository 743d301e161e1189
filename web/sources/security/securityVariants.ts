import {
  DRM_BUFFERING_NOTE,
  DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
  DRM_TURNS_ON_BUFFERING_TEXT,
  forensicNote,
} from "../../policy/securityTexts";

export type SecurityVariant = "desktop" | "meeting";

interface VariantLook {
  forensicNote: string;
  drmNote: string;
  turnOnDrmBody: string;
}

export const SECURITY_VARIANTS: Record<SecurityVariant, VariantLook> = {
  desktop: {
    forensicNote:
      "Note: Forensic watermarking requires real-time streaming and can't be used at the same time as DRM.",
    drmNote: "Note: DRM requires buffering and can't be used at the same time as forensic watermarking.",
    turnOnDrmBody: DRM_TURNS_ON_BUFFERING_TEXT,
  },
  meeting: {
    forensicNote: forensicNote(true),
    drmNote: DRM_BUFFERING_NOTE,
    turnOnDrmBody: DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
  },
};

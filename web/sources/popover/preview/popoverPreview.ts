/** What the preview area shows. Each kind of source has a hook that returns this while it is chosen, else null. */
export type PopoverPreview =
  | { kind: "capture"; stream: MediaStream }
  | { kind: "file"; url: string; frameRate?: number }
  /** Stands in for a picture. */
  | { kind: "text"; text: string };

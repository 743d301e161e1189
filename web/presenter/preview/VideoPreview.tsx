interface VideoPreviewProps {
  /** Holds the preview's connection off. */
  disabled: boolean;
  hasSource: boolean;
  isOverlayHidden: boolean;
}

export function VideoPreview(_props: VideoPreviewProps) {
  return <div className="h-40 bg-stage" />;
}

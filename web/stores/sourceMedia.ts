/** What is known of a presented file's media. An unknown property is absent, never zero or empty. */
export interface SourceMediaDescriptor {
  sourceContainer?: string;
  /** Bits per second over the whole file. */
  sourceBitrate?: number;
  sourceVideoCodec?: string;
  sourceVideoProfile?: string;
  sourceWidth?: number;
  sourceHeight?: number;
  sourceFps?: number;
  sourceBitDepth?: number;
  sourceChromaSubsampling?: string;
  sourcePixelFormat?: string;
  sourceColorPrimaries?: string;
  sourceColorTransfer?: string;
  sourceColorSpace?: string;
  sourceColorRange?: string;
  sourceHdr?: boolean;
  sourceHdrPeakNits?: number;
  sourceAudioCodec?: string;
  sourceAudioChannels?: number;
  sourceAudioSampleRate?: number;
}

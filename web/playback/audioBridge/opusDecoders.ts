import type { OpusSample, OpusTrackConfig } from "./opusSegments";

/** One array for each channel, all of the same length. */
export interface DecodedAudio {
  channels: Float32Array<ArrayBuffer>[];
  sampleRate: number;
  ptsSeconds: number;
}

export interface OpusDecoder {
  decode(sample: OpusSample): void;
  close(): void;
}

type Output = (audio: DecodedAudio) => void;

const MICROSECONDS = 1_000_000;

export const hasPlatformOpusDecoder = () => "AudioDecoder" in globalThis;

/** A decoder that reported an error is closed; the caller needs another. */
export function createPlatformOpusDecoder(
  { sampleRate, channelCount }: OpusTrackConfig,
  output: Output,
  onError: (error: Error) => void,
): OpusDecoder {
  const decoder = new AudioDecoder({
    output(data) {
      const channels = Array.from({ length: data.numberOfChannels }, (_, planeIndex) => {
        const channel = new Float32Array(data.numberOfFrames);
        data.copyTo(channel, { planeIndex, format: "f32-planar" });
        return channel;
      });
      const { sampleRate, timestamp } = data;
      data.close();
      output({ channels, sampleRate, ptsSeconds: timestamp / MICROSECONDS });
    },
    error: onError,
  });
  decoder.configure({ codec: "opus", sampleRate, numberOfChannels: channelCount });
  return {
    decode({ ptsSeconds, durationSeconds, bytes }) {
      if (decoder.state !== "configured") return;
      decoder.decode(
        new EncodedAudioChunk({
          type: "key",
          timestamp: Math.round(ptsSeconds * MICROSECONDS),
          duration: Math.round(durationSeconds * MICROSECONDS),
          data: bytes,
        }),
      );
    },
    close() {
      if (decoder.state !== "closed") decoder.close();
    },
  };
}

/** What is used of the WebAssembly decoder's module. */
export interface CompiledOpusModule {
  OpusDecoder: new (options: {
    channels: number;
    preSkip: number;
  }) => {
    ready: Promise<void>;
    decodeFrame(bytes: Uint8Array): {
      channelData: Float32Array[];
      samplesDecoded: number;
      sampleRate: number;
    };
    free(): void;
  };
}

/** For browsers that cannot decode Opus apart from a media element. Resolves when it is ready. */
export async function createCompiledOpusDecoder(
  { channelCount }: OpusTrackConfig,
  output: Output,
  loadModule: () => Promise<CompiledOpusModule>,
): Promise<OpusDecoder> {
  const { OpusDecoder } = await loadModule();
  const decoder = new OpusDecoder({ channels: channelCount, preSkip: 0 });
  await decoder.ready;
  let isClosed = false;
  return {
    decode({ ptsSeconds, bytes }) {
      const { channelData, samplesDecoded, sampleRate } = decoder.decodeFrame(bytes);
      if (samplesDecoded === 0) return;
      const channels = channelData.map((channel) => Float32Array.from(channel.subarray(0, samplesDecoded)));
      output({ channels, sampleRate, ptsSeconds });
    },
    close() {
      if (!isClosed) decoder.free();
      isClosed = true;
    },
  };
}

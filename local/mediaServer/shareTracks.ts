import {
  AUDIO_CLOCK_RATE,
  h264InitSegment,
  opusInitSegment,
  type Part,
  PartCutter,
  VIDEO_CLOCK_RATE,
} from "./fragments";
import { H264Assembler } from "./h264Assembler";
import { RtpTimeline } from "./rtpTimeline";

const OPUS_PACKET_TICKS = 960;
/** Two packets. Arrival times vary by less than this. */
const MAX_AUDIO_DRIFT_TICKS = 1920;
const SILENT_OPUS_PACKET = Buffer.from([0xf8, 0xff, 0xfe]);
/** A player without audio stops, so a track that sends nothing is silent. */
const MAX_AUDIO_GAP_TICKS = AUDIO_CLOCK_RATE / 2;
/** By then a packet without much delay has told when the video began. */
const SETTLE_SECONDS = 0.5;

interface TrackSink {
  setInit(init: Buffer): void;
  add(part: Part): void;
}

/** Turns the RTP packets of a share's H.264 and Opus into fragmented MP4 on one timeline, without encoding. */
export class ShareTracks {
  /** Unix milliseconds of the timeline's 0; undefined until it is known well enough. */
  startedAt: number | undefined;

  private readonly videoTimeline = new RtpTimeline(VIDEO_CLOCK_RATE);
  private readonly audioTimeline = new RtpTimeline(AUDIO_CLOCK_RATE);
  private readonly assembler = new H264Assembler();
  private readonly videoCutter: PartCutter;
  private readonly audioCutter: PartCutter;
  private hasVideo = false;
  /** Where the next audio packet goes. */
  private audioTime = 0;

  constructor(
    private readonly video: TrackSink,
    /** Undefined for a share without audio. */
    private readonly audio?: TrackSink,
  ) {
    this.videoCutter = new PartCutter(VIDEO_CLOCK_RATE, (part) => video.add(part));
    this.audioCutter = new PartCutter(AUDIO_CLOCK_RATE, (part) => audio?.add(part));
  }

  addVideo(bytes: Buffer): void {
    const packet = this.videoTimeline.read(bytes);
    const frame = packet && this.assembler.add(packet);
    if (!frame) return;
    if (!this.hasVideo && frame.parameters) {
      this.video.setInit(h264InitSegment(frame.parameters));
      this.audio?.setInit(opusInitSegment());
      this.hasVideo = true;
    }
    if (frame.time >= SETTLE_SECONDS * VIDEO_CLOCK_RATE) this.startedAt ??= this.videoTimeline.startedAt;
    this.videoCutter.add(frame, frame.isKey);
    this.fillAudio((frame.time * AUDIO_CLOCK_RATE) / VIDEO_CLOCK_RATE - MAX_AUDIO_GAP_TICKS);
  }

  /** Packets lie end to end. One is left out, or silence put in, when they stray from the video's time. */
  addAudio(bytes: Buffer): void {
    const packet = this.audioTimeline.read(bytes);
    if (!packet?.payload.length || !this.hasVideo) return;
    const offsetMs = this.audioTimeline.startedAt - this.videoTimeline.startedAt;
    const due = packet.time + (offsetMs * AUDIO_CLOCK_RATE) / 1000;
    if (this.audioTime - due > MAX_AUDIO_DRIFT_TICKS) return;
    this.fillAudio(due - MAX_AUDIO_DRIFT_TICKS);
    this.putAudio(packet.payload);
  }

  private fillAudio(until: number) {
    while (this.audio && this.audioTime < until) this.putAudio(SILENT_OPUS_PACKET);
  }

  private putAudio(data: Buffer) {
    this.audioCutter.add({ time: this.audioTime, isKey: true, data });
    this.audioTime += OPUS_PACKET_TICKS;
  }
}

/*
 * Holds the renditions of one share and answers requests for their files by name. Packets enter
 * through the tracks, whose video parts go to the plain rendition and then to each marked copy;
 * the one audio rendition serves plain and marked viewers alike. A copy starts with a viewer's
 * first playlist request and goes when they fall idle or the share ends.
 */
import type { ContentKey } from "../media/commonEncryption";
import { LiveRendition, type PlaylistPosition } from "./liveRendition";
import { MarkedCopy } from "./markedCopy";
import { ShareTracks } from "./shareTracks";

export interface ShareOptions {
  hasAudio: boolean;
  /** The video exists only encrypted with it. The audio stays clear. */
  key?: ContentKey;
}

export interface ShareFile {
  type: string;
  body: string | Buffer;
}

const fileOf = (type: string, body: string | Buffer | undefined): ShareFile | undefined =>
  body === undefined ? undefined : { type, body };
const playlistFile = (body: string | undefined) => fileOf("application/vnd.apple.mpegurl", body);
const mediaFile = (body: Buffer | undefined) => fileOf("video/mp4", body);

/** One screen that is being shared, as viewers load it. Everything lies in memory. */
export class Share {
  readonly tracks: ShareTracks;
  private readonly video: LiveRendition;
  private readonly audio: LiveRendition | undefined;
  private readonly markedCopies = new Map<string, MarkedCopy>();
  /**
   * A function, because the renditions are built before the tracks are set. Until the tracks know
   * the start, it gives the current time.
   */
  private readonly startedAt = () => this.tracks.startedAt ?? Date.now();

  constructor({ hasAudio, key }: ShareOptions) {
    const { startedAt } = this;
    const video = new LiveRendition({ name: "video", startedAt, key });
    this.video = video;
    this.audio = hasAudio ? new LiveRendition({ name: "audio", startedAt }) : undefined;
    this.tracks = new ShareTracks(
      {
        setInit: (init) => video.setInit(init),
        add: (part) => {
          video.add(part);
          for (const copy of this.markedCopies.values()) copy.add(part);
        },
      },
      this.audio,
    );
  }

  /** Returns a playlist or a piece of media; undefined when there is none of this name, or no longer. */
  read(file: string, position: PlaylistPosition): Promise<ShareFile | undefined> {
    return this.readFrom(this.video, file, position);
  }

  /** As `read`, with the viewer's name in the pixels. */
  async readMarked(viewer: { id: string; name: string }, file: string, position: PlaylistPosition) {
    if (!this.markedCopies.has(viewer.id) && file.endsWith(".m3u8")) {
      // A decoder can only start from a key frame.
      if ((await this.video.playlist({})) === undefined) return undefined;
      // Checked again, because another request of the same viewer may have made the copy during
      // the wait. A second one would replace it in the map and leave its encoder without parts.
      if (!this.markedCopies.has(viewer.id)) this.mark(viewer);
    }
    const copy = this.markedCopies.get(viewer.id);
    copy?.touch();
    return copy && this.readFrom(copy.rendition, file, position);
  }

  end(): void {
    this.video.end();
    this.audio?.end();
    for (const copy of this.markedCopies.values()) copy.end();
    this.markedCopies.clear();
  }

  private async readFrom(video: LiveRendition, file: string, position: PlaylistPosition) {
    if (file === "index.m3u8") return playlistFile(this.masterPlaylist());
    if (file === "au-index.m3u8") return playlistFile(await this.audio?.playlist(position));
    if (file === "video.m3u8") return playlistFile(await video.playlist(position));
    // The prefix is the name the constructor gives the audio rendition. Unlike playlists, media
    // files are not waited for.
    return mediaFile(file.startsWith("audio_") ? this.audio?.file(file) : video.file(file));
  }

  private mark({ id, name }: { id: string; name: string }) {
    const copy = new MarkedCopy({
      viewerName: name,
      source: this.video,
      startedAt: this.startedAt,
      onIdle: () => {
        this.markedCopies.delete(id);
        copy.end();
      },
    });
    // Must follow the constructor without an await: that has just written the recent parts, and a
    // part arriving in between would be missing from the copy.
    this.markedCopies.set(id, copy);
  }

  private masterPlaylist(): string {
    // Without audio, the stream line must not refer to the group either.
    const audio = this.audio
      ? '#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="audio",NAME="audio",DEFAULT=YES,AUTOSELECT=YES,URI="au-index.m3u8"\n'
      : "";
    return (
      `#EXTM3U\n#EXT-X-VERSION:9\n#EXT-X-INDEPENDENT-SEGMENTS\n${audio}` +
      `#EXT-X-STREAM-INF:BANDWIDTH=10000000,RESOLUTION=1920x1080,FRAME-RATE=30.000${audio && ',AUDIO="audio"'}\n` +
      "video.m3u8\n"
    );
  }
}

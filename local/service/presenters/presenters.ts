import { cp } from "node:fs/promises";
import { join } from "node:path";
import { DamType, PlaybackMode, StreamMode } from "../../../web/stores/vocabulary";
import { notFound } from "../core/refusal";
import { encryptRendition } from "../drm/contentKeys";
import type { Service } from "../service";
import { renderSampleVideo, SAMPLE_VIDEOS, type SampleRate } from "./sampleVideos";
import { connectScriptedPresenter, type ScriptedCommand, type ScriptedPresenter } from "./scriptedPresenter";

export interface Cast {
  email: string;
  name: string;
}

export const FILE_PRESENTER: Cast = { email: "sam@presenters.example", name: "Sam Reel" };

/** The DRM that a sample video is presented with. */
export type SampleProtection = "software" | "hardware";

/** A protected sample is a file of its own, so that the plain one stays without an encrypted copy. */
export const sampleAssetId = (rate: SampleRate, isProtected = false): string =>
  `${isProtected ? "protected-" : ""}${SAMPLE_VIDEOS[rate].name}`;

type PresenterDeps = Pick<
  Service,
  "origin" | "people" | "sessions" | "meetings" | "localFiles" | "contentKeys"
>;

/** The scripted presenters. Each is in one meeting at a time, may present there, and is never its admin. */
export function openPresenters({
  origin,
  people,
  sessions,
  meetings,
  localFiles,
  contentKeys,
}: PresenterDeps) {
  const present = new Map<string, { meetingId: string; presenter: Promise<ScriptedPresenter> }>();
  const accountOf = ({ email, name }: Cast) => people.byEmail(email) ?? people.add(email, name);

  async function leave({ email }: Pick<Cast, "email">): Promise<void> {
    const entry = present.get(email);
    present.delete(email);
    const presenter = await entry?.presenter;
    await presenter?.stop().finally(presenter.leave);
  }

  async function enter(cast: Cast, meetingId: string): Promise<ScriptedPresenter> {
    if (present.get(cast.email)?.meetingId !== meetingId) await leave(cast);
    const { id } = accountOf(cast);
    meetings.book.changePerson(meetingId, id, { permissionRole: "viewer", canPresent: true });
    const entry = present.get(cast.email) ?? {
      meetingId,
      presenter: connectScriptedPresenter({ origin: origin(), meetingId, code: sessions.newCode(id) }),
    };
    present.set(cast.email, entry);
    return entry.presenter;
  }

  async function storeSample(rate: SampleRate, isProtected: boolean): Promise<void> {
    const { id } = accountOf(FILE_PRESENTER);
    const video = SAMPLE_VIDEOS[rate];
    const name = sampleAssetId(rate, isProtected);
    if (localFiles.find(id, name)) return;
    const folder = join(localFiles.folderOf(id, name), "hls");
    await cp(await renderSampleVideo(video), folder, { recursive: true });
    if (isProtected) await encryptRendition(folder, contentKeys.ensure({ ownerId: id, assetId: name }));
    localFiles.put(id, {
      s3Key: name,
      name,
      duration: video.duration,
      drmProtected: isProtected,
      uploadedAt: Date.now(),
      isPrepared: true,
      transcodingStatus: "completed",
      playbackMode: PlaybackMode.REMUX,
      isCustomerBucket: false,
    });
  }

  return {
    enter,
    /** Stops the presentation and leaves the meeting. */
    leave,
    isScripted: (userId: string) => present.has(people.get(userId)?.email ?? ""),
    /** The seat of a presenter who is live. */
    seatOf: (cast: Cast) => meetings.seats.get(people.byEmail(cast.email)?.id ?? ""),

    /**
     * Presents a sample video, paused at its start, or switches to it in the running room. Another protection
     * takes another room. Returns the room id.
     */
    async presentSample(meetingId: string, rate: SampleRate, protection?: SampleProtection): Promise<string> {
      const video = SAMPLE_VIDEOS[rate];
      const drm = { drmEnabled: Boolean(protection), drmHardware: protection === "hardware" };
      await storeSample(rate, drm.drmEnabled);
      const presenter = await enter(FILE_PRESENTER, meetingId);
      const seat = meetings.seats.get(accountOf(FILE_PRESENTER).id);
      if (seat?.drmEnabled !== drm.drmEnabled || seat.drmHardware !== drm.drmHardware) await presenter.stop();
      const file = { damType: DamType.LOCAL, assetId: sampleAssetId(rate, drm.drmEnabled) };
      const roomId = presenter.roomId();
      if (!roomId) {
        const damOptions = { ...file, metadataDuration: video.duration };
        return presenter.start({ streamType: StreamMode.DAM, damOptions, ...drm });
      }
      const { ok, reason } = await presenter.command({ action: "switch", ...file });
      if (!ok) throw new Error(`The switch to ${video.name} failed: ${reason}`);
      return roomId;
    },

    /** Sends a playback command as the presenter of the sample videos. */
    async controlSample(command: ScriptedCommand) {
      const presenter = await present.get(FILE_PRESENTER.email)?.presenter;
      if (!presenter) throw notFound("No sample video is being presented.");
      return presenter.command(command);
    },

    /** They end with the service, and so do their presentations. */
    async stop(): Promise<void> {
      await Promise.allSettled([...present.keys()].map((email) => leave({ email })));
    },
  };
}

export type Presenters = ReturnType<typeof openPresenters>;

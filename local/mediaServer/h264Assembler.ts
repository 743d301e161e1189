import { uint32s } from "../media/writeBoxes";
import type { RtpPacket } from "./rtpTimeline";

const NAL_TYPE = { idrSlice: 5, sequenceParameters: 7, pictureParameters: 8 };
const PAYLOAD_TYPE = { aggregate: 24, fragment: 28 };
const typeOf = (unit: Buffer) => (unit[0] ?? 0) & 0x1f;

export interface H264Frame {
  time: number;
  isKey: boolean;
  /** NAL units, each after its length. */
  data: Buffer;
  /** Of a key frame. */
  parameters?: { sequence: Buffer; picture: Buffer };
}

/**
 * Puts H.264 frames together from RTP payloads (RFC 6184). A decoder stops for good at a damaged frame, so
 * after a loss nothing is returned until the next key frame.
 */
export class H264Assembler {
  private units: Buffer[][] = [];
  private time: number | undefined;
  private nextSequence: number | undefined;
  private needsKeyFrame = true;

  add({ time, sequence, hasMarker, payload }: RtpPacket): H264Frame | undefined {
    const isLost = this.nextSequence !== undefined && sequence !== this.nextSequence;
    // Browsers send some frames without their last packets when a key frame follows, and leave no gap in the
    // sequence numbers.
    const isCutShort = this.units.length > 0 && time !== this.time;
    if (isLost || isCutShort) this.drop();
    this.nextSequence = (sequence + 1) & 0xffff;
    this.time = time;
    this.addPayload(payload);
    if (!hasMarker) return undefined;

    const units = this.units.splice(0).map((pieces) => Buffer.concat(pieces));
    const find = (type: number) => units.find((unit) => typeOf(unit) === type);
    const sequenceParameters = find(NAL_TYPE.sequenceParameters);
    const pictureParameters = find(NAL_TYPE.pictureParameters);
    const parameters = find(NAL_TYPE.idrSlice) &&
      sequenceParameters &&
      pictureParameters && { sequence: sequenceParameters, picture: pictureParameters };
    if (units.length === 0 || (this.needsKeyFrame && !parameters)) return undefined;
    this.needsKeyFrame = false;
    const data = Buffer.concat(units.flatMap((unit) => [uint32s(unit.length), unit]));
    return { time, isKey: parameters !== undefined, data, parameters };
  }

  private drop() {
    this.units = [];
    this.needsKeyFrame = true;
  }

  private addPayload(payload: Buffer) {
    const type = typeOf(payload);
    if (type === PAYLOAD_TYPE.aggregate) {
      for (let at = 1; at + 2 <= payload.length; ) {
        const end = at + 2 + payload.readUInt16BE(at);
        this.units.push([payload.subarray(at + 2, end)]);
        at = end;
      }
    } else if (type === PAYLOAD_TYPE.fragment && payload.length > 2) {
      const [indicator = 0, header = 0] = payload;
      const isFirst = (header & 0x80) !== 0;
      if (isFirst) this.units.push([Buffer.from([(indicator & 0xe0) | (header & 0x1f)])]);
      this.units.at(-1)?.push(payload.subarray(2));
    } else if (payload.length > 0) {
      this.units.push([payload]);
    }
  }
}

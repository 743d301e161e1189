import { randomNumbers } from "./randomNumbers";

/** What a service of several nodes behind a load balancer does to its pages, and a single process never does. */
const TROUBLES = [
  /** Events and replies wait, so that news about different rooms overtake each other. */
  "late",
  /** An event is delivered again. */
  "twice",
  /** A presenter gets another room, and the end of the old one is told late or never. */
  "room",
  /** For two seconds a load balancer without a node behind it answers: 502 or 503 with an HTML page. */
  "outage",
  /** Responses take up to half a second. */
  "slow",
  /** The service ends connections, as when a node is drained. */
  "dismiss",
] as const;
export type Trouble = (typeof TROUBLES)[number];

const OUTAGE_MS = 2_000;

export interface Roughness {
  has(trouble: Trouble): boolean;
  /** The same numbers for the same seed and subject; further ones when a subject comes back. */
  randomFor(subject: string): () => number;
  isOut(): boolean;
}

const isTrouble = (name: string): name is Trouble => (TROUBLES as readonly string[]).includes(name);

/** Takes a seed, such as "7", or also the only troubles to make: "7:late,twice". */
export function openRoughness(setting: string | undefined, now = Date.now): Roughness | undefined {
  if (!setting) return undefined;
  const [, seed, list] = /^(\d+)(?::(.+))?$/.exec(setting) ?? [];
  const chosen = list?.split(",") ?? TROUBLES;
  if (!seed || !chosen.every(isTrouble)) {
    throw new Error(`ROUGH is a seed, such as 7 or 7:late,twice. The troubles are ${TROUBLES.join(", ")}.`);
  }
  const has = (trouble: Trouble) => chosen.includes(trouble);

  const visits = new Map<string, number>();
  const randomFor = (subject: string) => {
    const visit = visits.get(subject) ?? 0;
    visits.set(subject, visit + 1);
    return randomNumbers(hashOf(`${seed} ${subject} ${visit}`));
  };

  const random = randomFor("outages");
  const nextOutageAt = () => now() + 20_000 + random() * 40_000;
  let outageAt = nextOutageAt();
  return {
    has,
    randomFor,
    isOut() {
      if (!has("outage") || now() < outageAt) return false;
      if (now() < outageAt + OUTAGE_MS) return true;
      outageAt = nextOutageAt();
      return false;
    },
  };
}

const hashOf = (text: string) =>
  [...text].reduce((hash, letter) => (Math.imul(hash, 31) + (letter.codePointAt(0) ?? 0)) | 0, 0);

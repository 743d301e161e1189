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
  /** For three seconds a new node doesn't know yet who is signed in: 401. */
  "session",
  /** Responses take up to half a second. */
  "slow",
  /** The service ends connections, as when a node is drained. */
  "dismiss",
  /** The node behind a new connection doesn't know its presenter's seat yet, and refuses a heartbeat. */
  "forget",
] as const;
export type Trouble = (typeof TROUBLES)[number];

const OUTAGE_MS = 2_000;
const UNKNOWN_SESSIONS_MS = 3_000;

export type Roughness = NonNullable<ReturnType<typeof openRoughness>>;

const isTrouble = (name: string): name is Trouble => (TROUBLES as readonly string[]).includes(name);

/** Takes a seed, such as "7", or also the only troubles to make: "7:late,twice". */
export function openRoughness(setting: string | undefined, now = Date.now) {
  if (!setting) return undefined;
  const [, seed, list] = /^(\d+)(?::(.+))?$/.exec(setting) ?? [];
  const chosen = list?.split(",") ?? TROUBLES;
  if (!seed || !chosen.every(isTrouble)) {
    throw new Error(`ROUGH is a seed, such as 7 or 7:late,twice. The troubles are ${TROUBLES.join(", ")}.`);
  }
  const has = (trouble: Trouble) => chosen.includes(trouble);

  const visits = new Map<string, number>();
  /** The same numbers for the same seed and subject; further ones when a subject comes back. */
  const randomFor = (subject: string) => {
    const visit = visits.get(subject) ?? 0;
    visits.set(subject, visit + 1);
    return randomNumbers(hashOf(`${seed} ${subject} ${visit}`));
  };

  /** Returns whether the trouble is on, which it is for `lengthMs` every 20 to 60 s. */
  const recurring = (trouble: Trouble, subject: string, lengthMs: number) => {
    const random = randomFor(subject);
    const nextAt = () => now() + 20_000 + random() * 40_000;
    let at = nextAt();
    return () => {
      if (!has(trouble) || now() < at) return false;
      if (now() < at + lengthMs) return true;
      at = nextAt();
      return false;
    };
  };
  return {
    has,
    randomFor,
    isOut: recurring("outage", "outages", OUTAGE_MS),
    /** Whether a node responds that doesn't know the sessions of users yet. */
    isForgetful: recurring("session", "sessions", UNKNOWN_SESSIONS_MS),
  };
}

const hashOf = (text: string) =>
  [...text].reduce((hash, letter) => (Math.imul(hash, 31) + (letter.codePointAt(0) ?? 0)) | 0, 0);

/*
 * Issues a six-digit sign-in code by mail and checks it later. Sending stores a fingerprint of the
 * code under the address, with an expiry and a count of wrong tries; checking compares
 * fingerprints, so the digits themselves never enter this table. An address has one entry at most,
 * and sending again replaces the former code together with its count.
 */
import type { JsonTables } from "../core/jsonTables";
import { Refusal } from "../core/refusal";
import { fingerprint, newDigits } from "../core/secrets";
import type { MailBox } from "./mailBox";

const CODE_LIFE_MS = 10 * 60 * 1000;
/** A million codes: five guesses are harmless, a script's are not. */
const MAX_WRONG_TRIES = 5;

interface SentCode {
  code: string;
  expiresAt: number;
  wrongTries: number;
}

export function openEmailCodes(tables: JsonTables, mail: MailBox, now: () => number = Date.now) {
  const sent = tables.table<SentCode>("email-codes");
  const refused = () => new Refusal(400, "invalid_code", "Invalid or expired code. Please try again.");

  return {
    send(email: string) {
      const code = newDigits(6);
      sent.set(email, { code: fingerprint(code), expiresAt: now() + CODE_LIFE_MS, wrongTries: 0 });
      mail.send({
        to: email,
        subject: `${code} is your sign-in code`,
        text: "Enter this code to sign in. It is good for ten minutes.",
        code,
      });
    },
    /** Throws unless this is the last code sent to the address. A right code is spent. */
    check(email: string, code: string) {
      const expected = sent.get(email);
      if (!expected || expected.expiresAt <= now()) throw refused();
      if (expected.code !== fingerprint(code)) {
        // Wrong tries one to four are written back; the fifth deletes the entry, after which even
        // the right code is refused.
        const wrongTries = expected.wrongTries + 1;
        if (wrongTries >= MAX_WRONG_TRIES) sent.delete(email);
        else sent.set(email, { ...expected, wrongTries });
        throw refused();
      }
      sent.delete(email);
    },
  };
}

export type EmailCodes = ReturnType<typeof openEmailCodes>;

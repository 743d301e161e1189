/*
 * Keeps outgoing mail in a table, where it can be listed, instead of delivering it. Sending stamps
 * the mail with an id and a time, then trims the table to the newest 200.
 */
import type { JsonTables } from "../core/jsonTables";
import { newId } from "../core/secrets";

export interface Mail {
  id: string;
  to: string;
  subject: string;
  text: string;
  /** What the reader is asked to copy or to open. */
  code?: string;
  link?: string;
  at: string;
}

const KEPT_MAILS = 200;

export function openMailBox(tables: JsonTables) {
  const table = tables.table<Mail>("mail");

  return {
    send(mail: Omit<Mail, "id" | "at">): Mail {
      const sent = { ...mail, id: newId("mail"), at: new Date().toISOString() };
      table.set(sent.id, sent);
      // Relies on values() coming oldest first: of 203 mails, slice(0, -200) yields the first
      // three, and of 200 or fewer none.
      for (const old of table.values().slice(0, -KEPT_MAILS)) table.delete(old.id);
      return sent;
    },
    /** Latest first. */
    list(to?: string): Mail[] {
      const mails = table.values().reverse();
      return to ? mails.filter((mail) => mail.to === to.trim().toLowerCase()) : mails;
    },
  };
}

export type MailBox = ReturnType<typeof openMailBox>;

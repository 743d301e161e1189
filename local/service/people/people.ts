/*
 * Keeps people in a table by id and finds them by id or by e-mail address. Addresses are trimmed
 * and lower-cased both on adding and on lookup, so the two always compare in the same form.
 */
import type { JsonTables } from "../core/jsonTables";
import { newId } from "../core/secrets";

export interface Person {
  id: string;
  email: string;
  name: string;
  account_type: string;
  created_at: string;
  updated_at: string;
}

export function openPeople(tables: JsonTables) {
  const table = tables.table<Person>("people");
  const normal = (email: string) => email.trim().toLowerCase();

  return {
    get: (id: string) => table.get(id),
    all: () => table.values(),
    byEmail: (email: string) => table.values().find((person) => person.email === normal(email)),
    // Does not look for an existing person with this address; a caller who may meet a known one
    // asks byEmail first.
    add(email: string, name?: string, id = newId("user")): Person {
      const now = new Date().toISOString();
      const person: Person = {
        id,
        email: normal(email),
        name: name ?? nameFromEmail(email),
        account_type: "standard",
        created_at: now,
        updated_at: now,
      };
      table.set(id, person);
      return person;
    },
  };
}

export type People = ReturnType<typeof openPeople>;

function nameFromEmail(email: string): string {
  const words = (email.split("@")[0] ?? email).split(/[._+-]+/).filter(Boolean);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(" ") || email;
}

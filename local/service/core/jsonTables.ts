import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** A map that is on disk again as soon as the current turn ends. Change a record through `set`. */
export interface Table<Record> {
  get(key: string): Record | undefined;
  set(key: string, record: Record): void;
  delete(key: string): boolean;
  values(): Record[];
  entries(): [string, Record][];
  readonly size: number;
}

export interface JsonTables {
  table<Record>(name: string): Table<Record>;
  /** Writes what is still waiting. Later changes are not kept: the next service may have opened the files. */
  close(): void;
}

export function openJsonTables(folder: string): JsonTables {
  const dirty = new Map<string, Map<string, unknown>>();
  let isFlushPlanned = false;
  let isClosed = false;

  const flush = () => {
    isFlushPlanned = false;
    for (const [name, records] of dirty) {
      const file = join(folder, `${name}.json`);
      // Renaming is atomic: a process killed in mid-write leaves the former file whole.
      writeFileSync(`${file}.tmp`, JSON.stringify(Object.fromEntries(records), null, 1), { mode: 0o600 });
      renameSync(`${file}.tmp`, file);
      // Only now: what cannot be written is tried again with the next change.
      dirty.delete(name);
    }
  };
  const flushLater = () => {
    try {
      flush();
    } catch (error) {
      console.error("What people did is not saved:", error instanceof Error ? error.message : error);
    }
  };

  return {
    close() {
      flush();
      isClosed = true;
    },
    table<Record>(name: string): Table<Record> {
      const records = readRecords<Record>(join(folder, `${name}.json`));
      const changed = () => {
        if (isClosed) return;
        dirty.set(name, records);
        if (isFlushPlanned) return;
        isFlushPlanned = true;
        setImmediate(flushLater);
      };
      return openTable(records, changed);
    },
  };
}

/** Without `changed`, the records live in memory only. */
export function openTable<Record>(records = new Map<string, Record>(), changed = () => {}): Table<Record> {
  return {
    get: (key) => records.get(key),
    set(key, record) {
      records.set(key, record);
      changed();
    },
    delete(key) {
      const existed = records.delete(key);
      if (existed) changed();
      return existed;
    },
    values: () => [...records.values()],
    entries: () => [...records.entries()],
    get size() {
      return records.size;
    },
  };
}

function readRecords<Record>(file: string): Map<string, Record> {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return new Map();
    throw error;
  }
  try {
    return new Map(Object.entries(JSON.parse(text) as { [key: string]: Record }));
  } catch (cause) {
    throw new Error(`${file} is damaged. Delete it to begin anew.`, { cause });
  }
}

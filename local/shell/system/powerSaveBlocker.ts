const started = new Set<number>();
let lastId = 0;

/** Only keeps account: whether the screen of a development machine goes dark is up to that machine. */
export const powerSaveBlocker = {
  start(_type: "prevent-app-suspension" | "prevent-display-sleep"): number {
    lastId += 1;
    started.add(lastId);
    return lastId;
  },
  stop: (id: number): boolean => started.delete(id),
};

import { join } from "node:path";
import { newToken } from "../core/secrets";
import type { Seat } from "../meeting/seats";
import type { Service } from "../service";
import { openSceneAccounts } from "./sceneAccounts";
import { SceneFaults } from "./sceneFaults";
import { openSceneLibrary } from "./sceneLibrary";
import { relayPerspectives } from "./scenePerspectives";

type SceneDeps = Pick<Service, "tables" | "channel" | "meetings"> & { dataDir: string };

/** 3D scenes: the accounts they come from, their files, and how they are turned together. */
export function openScenes({ tables, channel, meetings, dataDir }: SceneDeps) {
  const faults = new SceneFaults();
  relayPerspectives({ channel, meetings, faults });

  return {
    accounts: openSceneAccounts(tables),
    library: openSceneLibrary(join(dataDir, "scenes")),
    faults,
    /** Opens the scene of one presentation, for as long as that lasts. */
    viewerKeyOf(seat: Seat): string {
      seat.sceneKey ??= newToken();
      meetings.seats.save(seat);
      return seat.sceneKey;
    },
    /** The presentation that a viewer key belongs to. */
    seatOf: (viewerKey: string | undefined) =>
      viewerKey ? meetings.seats.all().find(({ sceneKey }) => sceneKey === viewerKey) : undefined,
  };
}

export type Scenes = ReturnType<typeof openScenes>;

/** What goes wrong for one person, so many times. */
export interface SceneFault {
  /** Perspectives that are refused as too frequent. */
  limitedUpdates?: number;
  /** Switches of the shared perspective that are refused. */
  refusedSwitches?: number;
  /** Scene files of this presenter that arrive broken. */
  brokenScenes?: number;
}

export class SceneFaults {
  private readonly faults = new Map<string, SceneFault>();

  /** Replaces this person's faults; an empty one ends them. */
  set(userId: string, fault: SceneFault): void {
    this.faults.set(userId, { ...fault });
  }

  /** Uses one up. */
  take(userId: string, kind: keyof SceneFault): boolean {
    const fault = this.faults.get(userId);
    const left = fault?.[kind] ?? 0;
    if (fault && left > 0) fault[kind] = left - 1;
    return left > 0;
  }
}

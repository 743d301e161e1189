import { expect, it } from "vitest";
import { mixableChannels } from "./mixableChannels";

/** Carries the names of the film's channels in place of their sound. */
class FakeNode {
  readonly context = {
    createChannelSplitter: () => new FakeNode([]),
    createChannelMerger: (count: number) => new FakeNode(Array.from({ length: count }, () => [])),
  };
  constructor(private channels: string[][]) {}

  connect(to: FakeNode, from?: number, into?: number): void {
    if (from === undefined || into === undefined) to.channels = this.channels;
    else to.channels[into]?.push(...(this.channels[from] ?? []));
  }

  /** What Web Audio makes of it for two speakers. */
  get stereo(): string[] {
    const [left = [], right = [], centre = [], , leftBack = [], rightBack = []] = this.channels;
    const isMixed = this.channels.length === 6;
    const sides = isMixed ? [left.concat(centre, leftBack), right.concat(centre, rightBack)] : [left, right];
    return sides.map((names) => names.toSorted().join(" "));
  }
}

it.each([
  ["L R", "L", "R"],
  ["L R C", "C L", "C R"],
  ["L R C SL SR", "C L SL", "C R SR"],
  ["L R C LFE SL SR", "C L SL", "C R SR"],
  ["L R C LFE B SL SR", "B C L SL", "B C R SR"],
  ["L R C LFE BL BR SL SR", "BL C L SL", "BR C R SR"],
])("a film with the channels %s is heard whole in stereo", (names, ...sides) => {
  const channels = names.split(" ").map((name) => [name]);
  const source = new FakeNode(channels) as unknown as AudioNode;
  expect(mixableChannels(source, channels.length)).toMatchObject({ stereo: sides });
});

/** Where the channels go in 5.1, by their number. The only one at the back is heard on both sides, like the centre. */
const PLACES_IN_5_1: Record<number, readonly number[]> = {
  3: [0, 1, 2],
  5: [0, 1, 2, 4, 5],
  7: [0, 1, 2, 3, 2, 4, 5],
  8: [0, 1, 2, 3, 4, 5, 4, 5],
};

/**
 * Returns a node that can be connected to a stereo one without losing a channel. Web Audio mixes only 1, 2, 4 and 6
 * channels; of any other number it drops all but the first two, and with them the dialogue.
 */
export function mixableChannels(source: AudioNode, channelCount = 0): AudioNode {
  const places = PLACES_IN_5_1[channelCount];
  if (!places) return source;
  const splitter = source.context.createChannelSplitter(places.length);
  const merger = source.context.createChannelMerger(6);
  source.connect(splitter);
  for (const [channel, place] of places.entries()) splitter.connect(merger, channel, place);
  return merger;
}

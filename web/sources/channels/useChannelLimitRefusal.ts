import { MEDIA_PACKAGE_LIMIT_TEXT } from "../../ingest/channel/queue/mediaPackageQueue";
import { useAtomValue } from "../../stores/sharedStore";
import { isAtChannelLimitAtom } from "./channelFiles";

/** What a click on "Add ..." says while every channel is taken. */
export const useChannelLimitRefusal = (): string | undefined =>
  useAtomValue(isAtChannelLimitAtom) ? MEDIA_PACKAGE_LIMIT_TEXT : undefined;

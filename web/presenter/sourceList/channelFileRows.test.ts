// @vitest-environment jsdom
import { expect, it } from "vitest";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { sharedStore } from "../../stores/sharedStore";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { channelFileRowsAtom } from "./channelFileRows";

it("lists the newest cut of a film first", () => {
  sharedStore.set(areBufferModesKnownAtom, true);
  sharedStore.set(userFileBufferModeAtom, "mediapackage");
  const cut = (id: string, addedAt: number): MediaPackageItem => ({
    ...{ id, fileId: id, name: "a.mov", status: "ready", addedAt },
  });
  sharedStore.set(mediaPackageQueueAtom, [cut("yesterday", 1), cut("today", 2)]);
  expect(sharedStore.get(channelFileRowsAtom).map(({ item }) => item.id)).toEqual(["today", "yesterday"]);
});

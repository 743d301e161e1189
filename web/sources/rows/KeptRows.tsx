import type { ReactNode } from "react";
import { streamNameFromFile } from "../../lib/fileNames";
import { KeptHeight, type Place } from "../../ui/keptPlaces";
import { AreRowsHeld, ReadyToPresentRow } from "./ReadyToPresentRow";
import type { ReadyItem } from "./readyItem";
import { isReadyItemId } from "./readyItems";

export interface KeptRowsProps<Row extends { item: ReadyItem }> {
  places: readonly Place<Row>[];
  isHeld: boolean;
  /** What is presented stands apart. While its former place is kept, a press there does nothing. */
  playingId: string | null | undefined;
}

/** A list with the places of `useKeptPlaces`. */
export function KeptRows<Row extends { item: ReadyItem }>({
  places,
  isHeld,
  playingId,
  children,
}: KeptRowsProps<Row> & { children: (row: Row) => ReactNode }) {
  const rows = places.map(({ row, hasLeft }) => (
    <KeptHeight key={row.item.id} isHeld={isHeld} mayGrow>
      {!hasLeft && children(row)}
      {hasLeft && isReadyItemId(row.item, playingId) && (
        <div inert>
          <ReadyToPresentRow
            item={{ ...row.item, selectable: false, facts: ["Now playing"] }}
            active
            onSelect={() => {}}
          />
        </div>
      )}
    </KeptHeight>
  ));
  return <AreRowsHeld value={isHeld}>{rows}</AreRowsHeld>;
}

/**
 * For `useKeptPlaces`. A film's id changes when it gets a channel. Another cut of it takes no place under the pointer, where
 * the next press would remove or present the wrong one; nor does any namesake of what is presented.
 */
export const rowIdentity = (playingId: string | null | undefined) => ({
  idOf: ({ item }: { item: ReadyItem }) => streamNameFromFile(item.id),
  nameOf: ({ item }: { item: ReadyItem }) =>
    isReadyItemId(item, playingId)
      ? streamNameFromFile(item.id)
      : `${item.name} ${item.modifiedAt ?? item.uploadedAt}`,
});

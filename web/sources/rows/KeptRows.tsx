import type { ReactNode } from "react";
import { KeptHeight, type Place } from "../../ui/keptPlaces";
import { ReadyToPresentRow } from "./ReadyToPresentRow";
import type { ReadyItem } from "./readyItem";
import { isReadyItemId } from "./readyItems";

export interface KeptRowsProps<Row extends { item: ReadyItem }> {
  places: readonly Place<Row>[];
  isHeld: boolean;
  /** What is presented stands apart. While its former place is kept, a press there does nothing. */
  playingId: string | null | undefined;
  /** This row may unfold. What else comes late, such as a note about sound, is shown once nobody points at the list. */
  selectedId?: string | null;
}

/** A list with the places of `useKeptPlaces`. */
export function KeptRows<Row extends { item: ReadyItem }>({
  places,
  isHeld,
  playingId,
  selectedId,
  children,
}: KeptRowsProps<Row> & { children: (row: Row) => ReactNode }) {
  return places.map(({ row, hasLeft }) => (
    <KeptHeight key={row.item.id} isHeld={isHeld} mayGrow={isReadyItemId(row.item, selectedId)}>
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
}

/** For `useKeptPlaces`. A file's id changes when it is stored. */
export const ROW_IDENTITY = {
  idOf: ({ item }: { item: ReadyItem }) => item.id,
  nameOf: ({ item }: { item: ReadyItem }) => item.name,
};

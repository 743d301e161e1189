import { type ReactNode, useLayoutEffect, useRef } from "react";

/*
 * Whoever presses a row twice must hit it twice: its neighbour could be another client's film, and would go on air. So
 * nothing moves in a list while somebody points at it (`usePointedAt`).
 */

export interface Place<Row> {
  row: Row;
  /** The row isn't listed any more, but nothing else takes its place. */
  hasLeft: boolean;
}

interface Identity<Row> {
  idOf: (row: Row) => string;
  /** For rows whose id changes, as that of a film does when it is stored. */
  nameOf?: (row: Row) => string;
}

/** The listed rows in their former places, and those that had none. */
export function keepPlaces<Row>(
  former: readonly Place<Row>[],
  listed: readonly Row[],
  { idOf, nameOf }: Identity<Row>,
): { places: Place<Row>[]; added: Row[] } {
  const added = [...listed];
  const take = (key: ((row: Row) => string) | undefined, of: Row): Row | undefined => {
    const index = key ? added.findIndex((row) => key(row) === key(of)) : -1;
    return index < 0 ? undefined : added.splice(index, 1)[0];
  };
  const known = former.map(({ row }) => take(idOf, row));
  const places = former.map(({ row }, index) => {
    const now = known[index] ?? take(nameOf, row);
    return { row: now ?? row, hasLeft: now === undefined };
  });
  return { places, added };
}

interface KeptPlaces<Row> {
  places: Place<Row>[];
  /** What is new stands apart, for a place where it moves nothing, and keeps its place there, too. */
  added: Place<Row>[];
}

export const placeOf = <Row,>(row: Row): Place<Row> => ({ row, hasLeft: false });

/** While `isHeld`, rows keep their places. */
export function useKeptPlaces<Row>(
  listed: readonly Row[],
  isHeld: boolean,
  identity: Identity<Row>,
): KeptPlaces<Row> {
  const former = useRef<KeptPlaces<Row>>({ places: [], added: [] });
  if (isHeld) {
    const { places, added: others } = keepPlaces(former.current.places, listed, identity);
    const { places: known, added } = keepPlaces(former.current.added, others, identity);
    former.current = { places, added: [...known, ...added.map(placeOf)] };
  } else former.current = { places: listed.map(placeOf), added: [] };
  return former.current;
}

interface KeptHeightProps {
  isHeld: boolean;
  /** What stands below may move down. */
  mayGrow?: boolean;
  children: ReactNode;
}

/** Keeps its height while `isHeld`, so that what stands below keeps its place. */
export function KeptHeight({ isHeld, mayGrow = false, children }: KeptHeightProps) {
  const box = useRef<HTMLDivElement>(null);
  // At each render: what has grown keeps that height, too, when it may not grow any more.
  useLayoutEffect(() => {
    const style = box.current?.style;
    if (!style) return;
    if (!isHeld) style.minHeight = "";
    else if (mayGrow || !style.minHeight) style.minHeight = `${box.current?.offsetHeight}px`;
    const isClipped = isHeld && !mayGrow;
    Object.assign(style, { height: isClipped ? "0" : "", overflowY: isClipped ? "clip" : "" });
  });
  return (
    <div ref={box} className="flow-root">
      {children}
    </div>
  );
}

/** What was known when somebody began to point at a list, for as long as they do. */
export function useKeptFact<Fact>(fact: Fact, isHeld: boolean): Fact {
  const kept = useRef(fact);
  if (!isHeld) kept.current = fact;
  return kept.current;
}

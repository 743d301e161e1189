import { useRef } from "react";
import { usePointedAt } from "../../ui/usePointedAt";

/**
 * A file that becomes ready changes its place, and all others with it: not while the pointer is on one of them. What is
 * new then stands at the end.
 */
export function useHeldOrder<Row>(rows: readonly Row[], nameOf: (row: Row) => string) {
  const { isPointedAt, pointer } = usePointedAt();
  const order = useRef<string[]>([]);
  if (!isPointedAt) order.current = rows.map(nameOf);
  const placeOf = (row: Row) => {
    const index = order.current.indexOf(nameOf(row));
    return index < 0 ? order.current.length : index;
  };
  return { rows: rows.toSorted((a, b) => placeOf(a) - placeOf(b)), pointer };
}

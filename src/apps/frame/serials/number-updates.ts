// Apps remember the serial of the last update they received, and ask for later ones when they start again.
export interface Serials {
  /** The highest serial ever assigned. */
  readonly highest: number;
  readonly byId: ReadonlyMap<string, number>;
}

export const NO_SERIALS: Serials = { highest: 0, byId: new Map() };

/** More than any conversation lists, so that an update which reappears in the list keeps its serial. */
const MAX_KEPT = 2_000;

/** An update gets the next serial when it arrives, whatever its position in the list. */
export function numberArrivals(serials: Serials, ids: readonly string[]): Serials {
  const { byId, highest } = serials;
  const arrivals = ids.filter((id) => !byId.has(id));
  if (arrivals.length === 0) return serials;
  const numbered = arrivals.map((id, at) => [id, highest + at + 1] as const);
  return { highest: highest + arrivals.length, byId: new Map([...byId, ...numbered].slice(-MAX_KEPT)) };
}

/** For an app without any updates yet: serials follow the order of the list and end with the highest one. */
export function numberAnew(serials: Serials, ids: readonly string[]): Serials {
  const { highest } = numberArrivals(serials, ids);
  const before = highest - ids.length;
  return { highest, byId: new Map(ids.map((id, at) => [id, before + at + 1])) };
}

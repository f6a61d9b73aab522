/** All functions below share one table of cached values per row, because a `WeakMap` never shrinks after a burst. */
const notes = new WeakMap<object, unknown[]>();
let places = 0;

/**
 * Computes a value once per row and caches it for the row's lifetime. Folds run again for every new message, over
 * thousands of unchanged rows.
 */
export function rememberPerRow<Row extends object, Value>(compute: (row: Row) => Value): (row: Row) => Value {
  const place = places++;
  return (row) => {
    let rowNotes = notes.get(row);
    if (!rowNotes) notes.set(row, (rowNotes = []));
    if (!(place in rowNotes)) rowNotes[place] = compute(row);
    return rowNotes[place] as Value;
  };
}

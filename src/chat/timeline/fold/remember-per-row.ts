/** One value of a row for each function below. They share a table, since it stays as large as the longest rush made it. */
const notes = new WeakMap<object, unknown[]>();
let places = 0;

/**
 * Computes something once for each row, for as long as the row lives. The folds run again whenever a message arrives,
 * over thousands of rows that are still the same.
 */
export function rememberPerRow<Row extends object, Value>(compute: (row: Row) => Value): (row: Row) => Value {
  const place = places++;
  return (row) => {
    let own = notes.get(row);
    if (!own) notes.set(row, (own = []));
    if (!(place in own)) own[place] = compute(row);
    return own[place] as Value;
  };
}

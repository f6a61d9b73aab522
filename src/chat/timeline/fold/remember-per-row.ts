/**
 * Computes something once for each row, for as long as the row lives. The folds run again whenever a message arrives,
 * over thousands of rows that are still the same.
 */
export function rememberPerRow<Row extends object, Value>(compute: (row: Row) => Value): (row: Row) => Value {
  const values = new WeakMap<Row, { readonly value: Value }>();
  return (row) => {
    let known = values.get(row);
    if (!known) values.set(row, (known = { value: compute(row) }));
    return known.value;
  };
}

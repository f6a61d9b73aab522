const revisions = new WeakMap<object, number>();
let lastRevision = 0;

/** Identifies an object in query keys: each new object gets a new number. */
export function revisionOf(value: object): number {
  const known = revisions.get(value) ?? ++lastRevision;
  revisions.set(value, known);
  return known;
}

/** Caches the last fold of each object, as several parts of a page ask for the same one. */
export function foldOnce<Source extends object, Circumstances extends readonly unknown[], Folded>(
  fold: (source: Source, ...circumstances: Circumstances) => Folded,
): typeof fold {
  const last = new WeakMap<Source, { readonly circumstances: Circumstances; readonly folded: Folded }>();
  return (source, ...circumstances) => {
    const known = last.get(source);
    if (known?.circumstances.every((one, index) => Object.is(one, circumstances[index]))) return known.folded;
    const folded = fold(source, ...circumstances);
    last.set(source, { circumstances, folded });
    return folded;
  };
}

/** A dot at the beginning of a name begins no extension. `extension` has its dot. */
export function replaceExtension(name: string, extension: string): string {
  const dot = name.lastIndexOf('.');
  return (dot > 0 ? name.slice(0, dot) : name) + extension;
}

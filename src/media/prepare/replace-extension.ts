/** `extension` includes its dot. A dot at the start of a name doesn't begin an extension. */
export function replaceExtension(name: string, extension: string): string {
  const dot = name.lastIndexOf('.');
  return (dot > 0 ? name.slice(0, dot) : name) + extension;
}

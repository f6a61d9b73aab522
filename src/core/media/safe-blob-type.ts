const SCRIPTABLE =
  /^text\/(?:html|xml|xsl|(?:java|ecma)script$)|^application\/(?:xml|x-javascript|javascript|ecmascript)$|\+xml$/;

/**
 * The type for an object URL of a stranger's file. Object URLs belong to this site, so a file that a browser would run
 * as a page or a script gets a type that is only saved. SVG stays: images need it, and inside them it runs nothing.
 */
export function safeBlobType(type: string | undefined): string {
  const mime = (type?.split(';', 1)[0] ?? '').trim().toLowerCase();
  if (mime === 'image/svg+xml') return mime;
  return !mime || SCRIPTABLE.test(mime) ? 'application/octet-stream' : mime;
}

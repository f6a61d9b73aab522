const SCRIPTABLE =
  /^text\/(?:html|xml|xsl|(?:java|ecma)script$)|^application\/(?:xml|x-javascript|javascript|ecmascript)$|\+xml$/;

/**
 * A safe MIME type for an object URL of another user's file. Object URLs have this site's origin, so a type that
 * browsers would run as a page or a script becomes one that they only save. So does SVG, because a small one can freeze
 * the page for minutes.
 */
export function safeBlobType(type: string | undefined): string {
  const mime = (type?.split(';', 1)[0] ?? '').trim().toLowerCase();
  return !mime || SCRIPTABLE.test(mime) ? 'application/octet-stream' : mime;
}

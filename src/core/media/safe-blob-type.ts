const SCRIPTABLE =
  /^text\/(?:html|xml|xsl|(?:java|ecma)script$)|^application\/(?:xml|x-javascript|javascript|ecmascript)$|\+xml$/;

/**
 * The type for an object URL of a stranger's file. Object URLs belong to this site, so a file that a browser would run
 * as a page or a script gets a type that is only saved. So does a drawing: one of a few lines can stop the page for minutes.
 */
export function safeBlobType(type: string | undefined): string {
  const mime = (type?.split(';', 1)[0] ?? '').trim().toLowerCase();
  return !mime || SCRIPTABLE.test(mime) ? 'application/octet-stream' : mime;
}

// Extracts plain text from other sites' HTML. Parsing it this way neither runs nor loads anything.

export const htmlToPlainText = (html = ''): string | undefined =>
  parse(html.replace(/<p>/gi, '\n\n')).body.textContent.trim() || undefined;

/** The text of a post that a site provides as a block quote. */
export const oembedQuoteText = (html = ''): string | undefined =>
  [...parse(html).querySelectorAll('blockquote p')]
    .map(({ textContent }) => textContent.trim())
    .filter(Boolean)
    .join('\n\n') || undefined;

const parse = (html: string): Document => new DOMParser().parseFromString(html, 'text/html');

// Texts of other sites come as HTML. Only their words are taken: such a document never runs and loads nothing.

export const htmlToPlainText = (html = ''): string | undefined =>
  parse(html.replace(/<p>/gi, '\n\n')).body.textContent.trim() || undefined;

/** What a post says that a site hands out as a block quote. */
export const oembedQuoteText = (html = ''): string | undefined =>
  [...parse(html).querySelectorAll('blockquote p')]
    .map(({ textContent }) => textContent.trim())
    .filter(Boolean)
    .join('\n\n') || undefined;

const parse = (html: string): Document => new DOMParser().parseFromString(html, 'text/html');

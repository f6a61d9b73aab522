// Extracts plain text from other sites' HTML. Parsing it this way neither runs nor loads anything.
import { withoutDirectionOverrides } from '#src/chat/render/text/direction-overrides.ts';

export const htmlToPlainText = (html = ''): string | undefined =>
  textOf(parse(html.replace(/<p>/gi, '\n\n')).body) || undefined;

/** The text of a post that a site provides as a block quote. */
export const oembedQuoteText = (html = ''): string | undefined =>
  [...parse(html).querySelectorAll('blockquote p')].map(textOf).filter(Boolean).join('\n\n') || undefined;

const parse = (html: string): Document => new DOMParser().parseFromString(html, 'text/html');

/** HTML can contain direction overrides as entities. */
const textOf = ({ textContent }: Element): string => withoutDirectionOverrides(textContent).trim();

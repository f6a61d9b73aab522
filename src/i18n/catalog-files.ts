import type { MessageCatalog } from './catalogs.ts';

/**
 * Where the texts of a language lie: first those of the first screens, then all others. The build names them in the page's
 * head. Nothing for English and for languages that are still being translated.
 */
export const catalogAddresses = (language: string): readonly string[] =>
  document.querySelector<HTMLMetaElement>(`meta[name="texts-${language}"]`)?.content.split(' ') ?? [];

export async function fetchTexts(address: string): Promise<MessageCatalog> {
  const response = await fetch(address);
  if (!response.ok) throw new Error(`The server has no ${address}: ${response.status}`);
  return (await response.json()) as MessageCatalog;
}

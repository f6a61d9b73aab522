import type { MessageCatalog } from './catalogs.ts';

/**
 * The addresses of a language's texts: first those for the first screens, then all others. The build adds them to the
 * page's head. Empty for English, and for languages whose translation isn't finished.
 */
export const catalogAddresses = (language: string): readonly string[] =>
  document.querySelector<HTMLMetaElement>(`meta[name="texts-${language}"]`)?.content.split(' ') ?? [];

export async function fetchTexts(address: string): Promise<MessageCatalog> {
  const response = await fetch(address);
  if (!response.ok) throw new Error(`The server has no ${address}: ${response.status}`);
  return (await response.json()) as MessageCatalog;
}

import type { MessageCatalog } from './catalogs.ts';

/** One loader for each translated language: `catalogs/de.json` becomes a file of its own, fetched on first need. */
export const CATALOG_FILES: Readonly<Record<string, (() => Promise<MessageCatalog>) | undefined>> =
  import.meta.glob<MessageCatalog>('./catalogs/*.json', { import: 'default' });

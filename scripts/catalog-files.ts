// Adds the translations to the build. Each language has two files, of which the first contains the texts of the first
// screens. The page's head contains their addresses.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import type { Plugin } from 'vite';
import { compileText } from './compile-messages.ts';
import { firstSources } from './stage-chunks.ts';

export const CATALOGS = 'src/i18n/catalogs';
/** Matches ids of messages, but also other quoted words. */
const QUOTED_ID = /(?<=['"])[a-zA-Z0-9]+(?:\.[a-zA-Z0-9]+)+(?=['"])/g;
/** The service worker gets these texts from the page, whatever the page has loaded. */
const NOTIFICATION = 'notification.';

export function catalogFiles(): Plugin {
  /** By language. */
  const addresses = new Map<string, readonly string[]>();
  return {
    name: 'catalog-files',
    generateBundle: {
      order: 'pre',
      handler() {
        const firstIds = new Set(
          firstSources(this).flatMap((file) => readFileSync(file, 'utf8').match(QUOTED_ID) ?? []),
        );
        const isFirst = ([id]: [string, unknown]) => id.startsWith(NOTIFICATION) || firstIds.has(id);
        for (const language of translatedLanguages()) {
          const texts = JSON.parse(readFileSync(`${CATALOGS}/${language}.json`, 'utf8')) as Record<string, string>;
          const compiled = Object.entries(texts).map(([id, text]): [string, unknown] => [id, compileText(text)]);
          const parts = [compiled.filter(isFirst), compiled.filter((entry) => !isFirst(entry))];
          const files = parts.map((part) => {
            const source = JSON.stringify(Object.fromEntries(part));
            return `/${this.getFileName(this.emitFile({ type: 'asset', name: `texts-${language}.json`, source }))}`;
          });
          addresses.set(language, files);
        }
      },
    },
    transformIndexHtml: {
      order: 'post',
      handler(_, { server }) {
        // The development server uses the source catalogs, whose texts the page parses itself.
        if (server)
          for (const language of translatedLanguages()) addresses.set(language, [`/${CATALOGS}/${language}.json`]);
        return [...addresses].map(([language, files]) => ({
          tag: 'meta',
          attrs: { name: `texts-${language}`, content: files.join(' ') },
          injectTo: 'head',
        }));
      },
    },
  };
}

/** Without unfinished translations, which are in a separate folder. */
export const translatedLanguages = (): string[] =>
  existsSync(CATALOGS)
    ? readdirSync(CATALOGS).flatMap((file) => (file.endsWith('.json') ? file.slice(0, -'.json'.length) : []))
    : [];

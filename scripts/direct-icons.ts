// Icons come from one module that names them all, and nobody could tell which part of the program draws which. The build
// imports each from its own file instead, so that it lies where it is drawn.
import { readFileSync } from 'node:fs';
import type { Plugin } from 'vite';

const CATALOGUE = new URL('../node_modules/lucide-react/dist/esm/lucide-react.mjs', import.meta.url);
const IMPORT = /import \{([^}]*)\} from ['"]lucide-react['"];?/g;

export function directIcons(): Plugin {
  const files = new Map<string, string>();
  return {
    name: 'direct-icons',
    apply: 'build',
    enforce: 'pre',
    buildStart() {
      for (const [, names = '', file = ''] of readFileSync(CATALOGUE, 'utf8').matchAll(
        /export \{([^}]*)\} from '\.\/(icons\/[^']*)'/g,
      )) {
        for (const [, name = ''] of names.matchAll(/default as (\w+)/g))
          files.set(name, `lucide-react/dist/esm/${file}`);
      }
      if (files.size === 0) this.error('The icons no longer stand where this build looks for them');
    },
    transform: {
      filter: { id: /\/src\/.*\.tsx?$/, code: 'lucide-react' },
      handler: (code) => ({ code: code.replace(IMPORT, (_, names: string) => importIcons(names, files)), map: null }),
    },
  };
}

/** What is no icon, such as a type, stays where it was. */
function importIcons(names: string, files: ReadonlyMap<string, string>): string {
  const others: string[] = [];
  const icons = names
    .split(',')
    .map((text) => text.trim())
    .filter(Boolean)
    .flatMap((text) => {
      const [name = '', alias = name] = text.split(' as ');
      const file = files.get(name);
      if (!file) others.push(text);
      return file ? [`import ${alias} from '${file}';`] : [];
    });
  return [...icons, ...(others.length > 0 ? [`import { ${others.join(', ')} } from 'lucide-react';`] : [])].join(' ');
}

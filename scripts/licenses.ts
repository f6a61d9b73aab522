import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

/** Development packages whose files or data are part of the build: styles, top-level domains and emoji. */
const ALSO_SHIPPED = ['node_modules/tailwindcss', 'node_modules/tldts-icann', 'node_modules/twemoji-colr-font'];

/** Compiled by `scripts/secp256k1.mjs`. */
const COMPILED = { name: 'libsecp256k1 0.7.1', license: 'src/core/relay/secp256k1/LICENSE' };

interface LockFile {
  readonly packages: Readonly<Record<string, { readonly dev?: boolean }>>;
}

interface Manifest {
  readonly name: string;
  readonly version: string;
  readonly license?: string;
}

/** Writes `/licenses.txt`: the licences of all libraries that the app may contain, including its workers. */
export function licenses(): Plugin {
  return {
    name: 'licenses',
    apply: 'build',
    generateBundle() {
      this.emitFile({ type: 'asset', fileName: 'licenses.txt', source: licensesOf(shippedPackages()) });
    },
  };
}

function shippedPackages(): string[] {
  const { packages } = readJson<LockFile>('package-lock.json');
  const shipped = Object.keys(packages).filter((folder) => folder && !packages[folder]?.dev);
  return [...shipped, ...ALSO_SHIPPED]
    .filter((folder) => !folder.includes('/@types/') && existsSync(folder))
    .toSorted();
}

/** Each text once, below the packages that it applies to. */
function licensesOf(folders: readonly string[]): string {
  const packages = new Map([[readFileSync(COMPILED.license, 'utf8').trim(), [COMPILED.name]]]);
  for (const folder of folders) {
    const { license, name, version } = readJson<Manifest>(join(folder, 'package.json'));
    const files = readdirSync(folder).filter((file) => /^(licen[cs]e|copying|notice)/i.test(file));
    const text = files.map((file) => readFileSync(join(folder, file), 'utf8').trim()).join('\n\n') || `${license}`;
    packages.set(text, [...(packages.get(text) ?? []), `${name} ${version}`]);
  }
  return Array.from(packages, ([text, names]) => `${names.join('\n')}\n\n${text}\n`).join(`\n${'-'.repeat(80)}\n\n`);
}

const readJson = <Value>(file: string): Value => JSON.parse(readFileSync(file, 'utf8')) as Value;

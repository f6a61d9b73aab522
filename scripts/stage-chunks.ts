// Combines small files into a few large ones: a signed-in start needs one file per stage, and larger files compress
// better. The stage of a part is defined where it is declared (src/core/waves.ts), and everything that it imports is
// included. The bundler splits the rest itself.
import { readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';
import type { Wave } from '../src/core/waves.ts';

const SOURCES = fileURLToPath(new URL('../src/', import.meta.url));

/** The packages that everything else uses. They change rarely, so browsers can cache them across releases. */
const GROUND = /\/node_modules\/(?:react|react-dom|scheduler|lucide-react(?!.*\/icons\/))\//;
/** Packages whose entry point imports everything. Only the bundler knows which parts of them are used. */
const CATALOGUE = /\/node_modules\/(?:lucide-react\/dist\/esm\/lucide-react|radix-ui\/dist\/index)/;
/** Parts of the query package that no conversation needs, although its entry point includes them. */
const SELDOM =
  /\/node_modules\/@tanstack\/.*(?:infiniteQueryObserver|useInfiniteQuery|mutationObserver|useMutation|useMutationState)\.js$/;
const ICON = /\/node_modules\/lucide-react\/.*\/icons\//;
const ICON_NAMES = fileURLToPath(new URL('../node_modules/lucide-react/dist/esm/lucide-react.mjs', import.meta.url));
const DECLARATION =
  /\blazy(?:Part|Module)(?:<[^>]*>)?\(\s*'([\w-]+)',(?:(?!\blazy(?:Part|Module)\b)[^;])*?\bimport\('([^']+)'\)/g;

interface ModuleGraph {
  getModuleInfo(
    id: string,
  ): { readonly importedIds: readonly string[]; readonly dynamicallyImportedIds: readonly string[] } | null;
}

export const STAGE_CHUNKS = {
  groups: [{ name: chunkOf, debugName: 'stages', includeDependenciesRecursively: false }],
};

/** Adds the files of each stage to the page, so that public/boot/boot-splash.js can download them together. */
export function nameStageFiles(): Plugin {
  return {
    name: 'name-stage-files',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const named = new Set<string>();
        const filesOf = (fileName: string): string[] => {
          const chunk = bundle[fileName];
          if (chunk?.type !== 'chunk' || named.has(fileName) || html.includes(fileName)) return [];
          named.add(fileName);
          return [`/${fileName}`, ...chunk.imports.flatMap(filesOf)];
        };
        return ['start', 'reading'].map((stage) => {
          const chunks = Object.values(bundle).filter((file) => file.type === 'chunk' && file.name === stage);
          const content = chunks.flatMap(({ fileName }) => filesOf(fileName)).join(' ');
          return { tag: 'meta', attrs: { name: `${stage}-files`, content }, injectTo: 'head' };
        });
      },
    },
  };
}

function chunkOf(id: string, graph: ModuleGraph): string | null {
  // The code that loads the stages belongs to none of them.
  if (id.includes('vite/preload-helper')) return 'preload';
  if (GROUND.test(id)) return 'react';
  const { firstIcons, following, pageShares, reading, signIn, signingIn, start } = stagesOf(graph);
  if (ICON.test(id)) return firstIcons.has(id) ? 'icons' : 'more-icons';
  if (start.has(id)) return 'start';
  // The sign-in must not load the whole conversation page, so the modules that both need are part of the start.
  if (reading.has(id)) return signIn.has(id) ? 'start' : 'reading';
  // Code that receives messages doesn't wait for the `page` wave. The landing page needs a few of its functions.
  if (following.has(id)) return signIn.has(id) ? 'landing' : 'following';
  const folders = pageShares.get(id);
  if (!folders) return null;
  if (signIn.has(id)) return 'tools';
  // Neither must the login form load everything that the page offers.
  if (folders.size > 1) return signingIn.has(id) ? 'signing-in' : 'page';
  // Modules needed by a single folder get their own file: an image in a conversation must not wait for all menus, and
  // neither must the sign-in.
  return signingIn.has(id) ? null : `${[...folders].join()}-parts`;
}

/** The app's own source files that a start needs, including the sign-in and reading. */
export function firstSources(graph: ModuleGraph): string[] {
  const { following, reading, signIn, start } = stagesOf(graph);
  const files = new Set([...start, ...signIn, ...reading, ...following]);
  return [...files].filter((id) => id.startsWith(SOURCES) && /\.tsx?$/.test(id));
}

interface Stages {
  readonly start: ReadonlySet<string>;
  readonly signIn: ReadonlySet<string>;
  /** Modules that the sign-in loads on demand. */
  readonly signingIn: ReadonlySet<string>;
  readonly reading: ReadonlySet<string>;
  readonly following: ReadonlySet<string>;
  /** The icons of the start and of reading. */
  readonly firstIcons: ReadonlySet<string>;
  /** By module: the folders whose `page` parts need it. */
  readonly pageShares: ReadonlyMap<string, ReadonlySet<string>>;
}

const known = new WeakMap<ModuleGraph, Stages>();

function stagesOf(graph: ModuleGraph): Stages {
  let stages = known.get(graph);
  if (!stages) known.set(graph, (stages = findStages(graph)));
  return stages;
}

function findStages(graph: ModuleGraph): Stages {
  const start = importsOf(graph.getModuleInfo(`${SOURCES}main.tsx`)?.dynamicallyImportedIds ?? [], graph);
  const signIn = importsOf(declaredIn(start, 'sign-in', graph), graph);
  const ownOfSignIn = [...signIn].filter((id) => !start.has(id));
  const signingIn = importsOf(
    ownOfSignIn.flatMap((id) => graph.getModuleInfo(id)?.dynamicallyImportedIds ?? []),
    graph,
  );
  const reading = importsOf(partsOf('reading', start, graph), graph);
  const following = importsOf(partsOf('following', new Set([...start, ...reading]), graph), graph);
  const pageShares = new Map<string, Set<string>>();
  for (const part of partsOf('page', new Set([...start, ...reading, ...following]), graph)) {
    const [folder = ''] = part.slice(SOURCES.length).split('/');
    for (const id of importsOf([part], graph)) pageShares.set(id, (pageShares.get(id) ?? new Set()).add(folder));
  }
  return { start, signIn, signingIn, reading, following, firstIcons: iconsIn([...start, ...reading]), pageShares };
}

/** All icons are exported by one module, so only the source files show which ones are used. */
function iconsIn(modules: readonly string[]): ReadonlySet<string> {
  const files = new Map<string, string>();
  for (const [, names = '', file = ''] of readFileSync(ICON_NAMES, 'utf8').matchAll(
    /export \{([^}]*)\} from '([^']*)'/g,
  )) {
    for (const [, name = ''] of names.matchAll(/default as (\w+)/g))
      files.set(name, resolve(dirname(ICON_NAMES), file));
  }
  const drawn = modules
    .filter((id) => id.startsWith(SOURCES) && /\.tsx?$/.test(id))
    .flatMap((id) => [...readFileSync(id, 'utf8').matchAll(/import \{([^}]*)\} from 'lucide-react'/g)])
    .flatMap(([, names = '']) => names.match(/\w+/g) ?? []);
  return new Set(drawn.flatMap((name) => files.get(name) ?? []));
}

/** The modules that are declared as parts of a wave, including those declared by the parts themselves. */
function partsOf(wave: Wave, declaring: ReadonlySet<string>, graph: ModuleGraph): readonly string[] {
  const parts = new Set<string>();
  let found = declaredIn(declaring, wave, graph);
  while (found.length > 0) {
    for (const id of found) parts.add(id);
    found = declaredIn(importsOf(found, graph), wave, graph).filter((id) => !parts.has(id));
  }
  return [...parts];
}

/** The modules that these ones declare as parts of a wave. */
function declaredIn(modules: ReadonlySet<string>, wave: Wave, graph: ModuleGraph): string[] {
  return [...modules].flatMap((id) => {
    if (!id.startsWith(SOURCES) || !graph.getModuleInfo(id)?.dynamicallyImportedIds.length) return [];
    return [...readFileSync(id, 'utf8').matchAll(DECLARATION)].flatMap(([, declared, path = '']) => {
      if (declared !== wave) return [];
      const part = path.startsWith('#src/') ? SOURCES + path.slice('#src/'.length) : resolve(dirname(id), path);
      if (!graph.getModuleInfo(part)) throw new Error(`${id} declares ${path}, which is not there`);
      return [part];
    });
  });
}

function importsOf(files: readonly string[], graph: ModuleGraph): ReadonlySet<string> {
  const found = new Set<string>();
  const waiting = [...files];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    if (found.has(id) || CATALOGUE.test(id) || SELDOM.test(id)) continue;
    found.add(id);
    waiting.push(...(graph.getModuleInfo(id)?.importedIds ?? []));
  }
  return found;
}

// Few large files instead of many small ones: what a signed-in start needs comes in as many files as it has stages, and
// compresses better together. Which part comes when is said where the part is declared (src/core/waves.ts); all that it
// imports comes with it. Everything else is cut by the bundler itself.
import { readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';
import type { Wave } from '../src/core/waves.ts';

const SOURCES = fileURLToPath(new URL('../src/', import.meta.url));

/** What everything else stands on. It seldom changes, so browsers keep it from release to release. */
const GROUND = /\/node_modules\/(?:react|react-dom|scheduler|lucide-react(?!.*\/icons\/))\//;
/** Packages that import everything they have; who uses what of it only the bundler knows. */
const CATALOGUE = /\/node_modules\/(?:lucide-react\/dist\/esm\/lucide-react|radix-ui\/dist\/index)/;
/** What no conversation needs of the query package, though its one entrance brings it. */
const SELDOM = /\/node_modules\/@tanstack\/.*(?:infiniteQueryObserver|useInfiniteQuery|useMutationState)\.js$/;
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

/** Tells the page which files each stage consists of, so that public/boot/boot-splash.js can fetch them together. */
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
  // What loads the stages belongs to none of them.
  if (id.includes('vite/preload-helper')) return 'preload';
  if (GROUND.test(id)) return 'react';
  const { firstIcons, following, pageShares, reading, signIn, signingIn, start } = stagesOf(graph);
  if (ICON.test(id)) return firstIcons.has(id) ? 'icons' : 'more-icons';
  if (start.has(id)) return 'start';
  // Nobody signs in with the whole conversation page, and what both need comes with the start.
  if (reading.has(id)) return signIn.has(id) ? 'start' : 'reading';
  // What brings messages doesn't wait for the page.
  if (following.has(id)) return 'following';
  const folders = pageShares.get(id);
  if (!folders) return null;
  if (signIn.has(id)) return 'tools';
  if (folders.size > 1) return 'page';
  // What only one folder needs stays with it: a picture in the conversation must not wait for all menus, nor must
  // somebody who signs in.
  return signingIn.has(id) ? null : `${[...folders].join()}-parts`;
}

/** The program's own files that a start needs, for signing in and for reading. */
export function firstSources(graph: ModuleGraph): string[] {
  const { following, reading, signIn, start } = stagesOf(graph);
  const files = new Set([...start, ...signIn, ...reading, ...following]);
  return [...files].filter((id) => id.startsWith(SOURCES) && /\.tsx?$/.test(id));
}

interface Stages {
  readonly start: ReadonlySet<string>;
  readonly signIn: ReadonlySet<string>;
  /** What that brings on the way. */
  readonly signingIn: ReadonlySet<string>;
  readonly reading: ReadonlySet<string>;
  readonly following: ReadonlySet<string>;
  /** Of the start and of reading. */
  readonly firstIcons: ReadonlySet<string>;
  /** The folders whose parts of the page need a module. */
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

/** All icons come from one module that names them, so only the sources tell who draws which. */
function iconsIn(modules: readonly string[]): ReadonlySet<string> {
  const files = new Map<string, string>();
  for (const [, names = '', file = ''] of readFileSync(ICON_NAMES, 'utf8').matchAll(
    /export \{([^}]*)\} from '([^']*)'/g,
  )) {
    for (const [, name = ''] of names.matchAll(/default as (\w+)/g))
      files.set(name, resolve(dirname(ICON_NAMES), file));
  }
  const drawn = modules
    .filter((id) => id.startsWith(SOURCES))
    .flatMap((id) => [...readFileSync(id, 'utf8').matchAll(/import \{([^}]*)\} from 'lucide-react'/g)])
    .flatMap(([, names = '']) => names.match(/\w+/g) ?? []);
  return new Set(drawn.flatMap((name) => files.get(name) ?? []));
}

/** What these modules declare for a wave, and what that declares for it in turn. */
function partsOf(wave: Wave, declaring: ReadonlySet<string>, graph: ModuleGraph): readonly string[] {
  const parts = new Set<string>();
  let found = declaredIn(declaring, wave, graph);
  while (found.length > 0) {
    for (const id of found) parts.add(id);
    found = declaredIn(importsOf(found, graph), wave, graph).filter((id) => !parts.has(id));
  }
  return [...parts];
}

/** The modules that these declare as parts of a wave. */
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

// Few large files instead of many small ones: what a signed-in start needs comes in as many files as it has stages, and
// compresses better together. Everything else is cut by the bundler itself.
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';

const SOURCES = fileURLToPath(new URL('../src/', import.meta.url));

/** What each stage begins with. It holds all that these import. */
const STAGES = {
  start: ['shell/boot/start-program.tsx'],
  signedOut: ['shell/boot/signed-out-screen.tsx', 'onboarding/signin/login-screen.tsx'],
  /** The conversation, what stands around it, and what runs from then on: a file of its own would cost more. */
  page: [
    'shell/layout/main-layout.tsx',
    'community/moderation/standing/community-entry.tsx',
    'shell/layout/community-page.tsx',
    'settings/account-menu/login-area.tsx',
    'chat/composer/chat-composer.tsx',
    'shell/boot/account-services.tsx',
    'shell/ui/sync-status-ring.tsx',
  ],
  /** Some of it goes out while nobody is there, such as what has been read. */
  publishing: [
    'accounts/settings/documents/write-settings-doc.ts',
    'accounts/settings/keys/ensure-settings-root.ts',
    'accounts/signers/proof-of-work.ts',
    'core/publish/publish-event.ts',
    'core/publish/send-outbox.ts',
  ],
  /** What the first sign of a person loads: all that this file imports when asked. */
  acting: ['shell/boot/acting-parts.ts'],
};
type Stage = keyof typeof STAGES;

/** What everything else stands on, the icons too. It seldom changes, so browsers keep it from release to release. */
const GROUND = /\/node_modules\/(?:react|react-dom|scheduler|lucide-react(?!.*\/icons\/))\//;
/** Packages that import everything they have; who uses what of it only the bundler knows. */
const CATALOGUE = /\/node_modules\/(?:lucide-react\/dist\/esm\/lucide-react|radix-ui\/dist\/index)/;

interface ModuleGraph {
  getModuleInfo(
    id: string,
  ): { readonly importedIds: readonly string[]; readonly dynamicallyImportedIds: readonly string[] } | null;
}

export const STAGE_CHUNKS = {
  groups: [
    { name: chunkOf, debugName: 'stages', includeDependenciesRecursively: false },
    // What several files draw would otherwise be a file for each icon.
    { name: 'icons', test: /lucide-react.*\/icons\//, minShareCount: 2, includeDependenciesRecursively: false },
  ],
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
        return ['start', 'page'].map((stage) => {
          const chunks = Object.values(bundle).filter((file) => file.type === 'chunk' && file.name === stage);
          const content = chunks.flatMap(({ fileName }) => filesOf(fileName)).join(' ');
          return { tag: 'meta', attrs: { name: `${stage}-files`, content }, injectTo: 'head' };
        });
      },
    },
  };
}

function chunkOf(id: string, graph: ModuleGraph): string | null {
  const isIn = (stage: Stage) => membersOf(stage, graph).has(id);
  // What loads the stages belongs to none of them.
  if (id.includes('vite/preload-helper')) return 'preload';
  if (GROUND.test(id)) return 'react';
  if (isIn('start')) return 'start';
  const stage = (['page', 'publishing', 'acting'] as const).find(isIn) ?? null;
  // Nobody signs in with the whole conversation page, and what both need comes with the start.
  if (!stage || stage === 'publishing' || !isIn('signedOut')) return stage;
  return stage === 'acting' ? 'tools' : 'start';
}

const members = new WeakMap<ModuleGraph, Map<Stage, ReadonlySet<string>>>();

function membersOf(stage: Stage, graph: ModuleGraph): ReadonlySet<string> {
  const known = members.get(graph) ?? new Map<Stage, ReadonlySet<string>>();
  members.set(graph, known);
  let found = known.get(stage);
  if (!found) {
    const files = STAGES[stage].map((file) => SOURCES + file);
    const asked = files.flatMap((id) => graph.getModuleInfo(id)?.dynamicallyImportedIds ?? []);
    known.set(stage, (found = importsOf(stage === 'acting' ? [...files, ...asked] : files, graph)));
  }
  return found;
}

function importsOf(files: readonly string[], graph: ModuleGraph): ReadonlySet<string> {
  const found = new Set<string>();
  const waiting = [...files];
  const missing = waiting.find((id) => !graph.getModuleInfo(id));
  if (missing) throw new Error(`A stage of the start begins with ${missing}, which is not there`);
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    if (found.has(id) || CATALOGUE.test(id)) continue;
    found.add(id);
    waiting.push(...(graph.getModuleInfo(id)?.importedIds ?? []));
  }
  return found;
}

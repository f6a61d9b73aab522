// Few large files instead of many small ones: what a signed-in start needs comes in as many files as it has stages, and
// compresses better together. Everything else is cut by the bundler itself.
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';

const SOURCES = fileURLToPath(new URL('../src/', import.meta.url));

/** What each stage begins with. It holds all that these import. */
const STAGES = {
  start: ['main.tsx'],
  signedOut: ['shell/boot/signed-out-screen.tsx', 'onboarding/signin/login-screen.tsx'],
  /** Up to the conversation and what stands around it. */
  page: [
    'shell/layout/main-layout.tsx',
    'community/moderation/standing/community-entry.tsx',
    'shell/boot/community-page.tsx',
    'onboarding/account-menu/login-area.tsx',
    'chat/composer/chat-composer.tsx',
  ],
  /** What runs from then on. */
  services: [
    'shell/boot/account-services.tsx',
    'accounts/settings/settings-services.tsx',
    'shell/ui/sync-status-ring.tsx',
  ],
};
type Stage = keyof typeof STAGES;

/** Packages that import everything they have; who uses what of it only the bundler knows. */
const CATALOGUE = /\/node_modules\/(?:lucide-react|radix-ui\/dist\/index)/;

interface ModuleGraph {
  getModuleInfo(id: string): { readonly importedIds: readonly string[] } | null;
}

export const STAGE_CHUNKS = {
  groups: [{ name: chunkOf, includeDependenciesRecursively: false }],
};

/** Tells the page which files come after the first, so that public/boot/boot-splash.js fetches them at the same time. */
export function namePageChunks(): Plugin {
  return {
    name: 'name-page-chunks',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler: (_, { bundle = {} }) => {
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
        const files = chunks
          .filter(({ name }) => name === 'page' || name === 'kit')
          .map(({ fileName }) => `/${fileName}`);
        return [{ tag: 'meta', attrs: { name: 'page-chunks', content: files.join(' ') }, injectTo: 'head' }];
      },
    },
  };
}

function chunkOf(id: string, graph: ModuleGraph): string | null {
  const isIn = (stage: Stage) => membersOf(stage, graph).has(id);
  if (isIn('start')) return 'start';
  const stage = isIn('page') ? 'page' : isIn('services') ? 'services' : null;
  // Nobody signs in with the whole conversation page.
  return stage && isIn('signedOut') ? 'kit' : stage;
}

const members = new WeakMap<ModuleGraph, Map<Stage, ReadonlySet<string>>>();

function membersOf(stage: Stage, graph: ModuleGraph): ReadonlySet<string> {
  const known = members.get(graph) ?? new Map<Stage, ReadonlySet<string>>();
  members.set(graph, known);
  let found = known.get(stage);
  if (!found) known.set(stage, (found = importsOf(STAGES[stage], graph)));
  return found;
}

function importsOf(files: readonly string[], graph: ModuleGraph): ReadonlySet<string> {
  const found = new Set<string>();
  const waiting = files.map((file) => SOURCES + file);
  const missing = waiting.find((id) => !graph.getModuleInfo(id));
  if (missing) throw new Error(`A stage of the start begins with ${missing}, which is not there`);
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    if (found.has(id) || CATALOGUE.test(id)) continue;
    found.add(id);
    waiting.push(...(graph.getModuleInfo(id)?.importedIds ?? []));
  }
  return found;
}

// A community can have many thousands of entries, and the page goes on while a worker folds them. Where none answers the
// page does it itself.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { noteFoldedText } from '#src/core/store/fold-cache.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { type AskWorker, createTimedWorker } from '#src/media/workers/timed-worker.ts';
import { withStaleChunkReload } from '#src/shell/ui/parts/stale-build.ts';
import type { ControlFold, ControlFoldInput, FolderAnswer, FolderQuestion } from './types.ts';

/** Ten thousand entries take a slow phone a few seconds. */
const LIMIT_MS = 30_000;

const importFold = withStaleChunkReload(() => import('./fold-entries.ts'));

/** Takes one fold of a community at a time. */
export type ControlFolder = (id: CommunityId, input: ControlFoldInput) => Promise<ControlFold>;

export function createControlFolder(ask: AskWorker<FolderQuestion, FolderAnswer | undefined>): ControlFolder {
  /** What the worker has of each community, and what it has made of it. */
  let answered = new Map<CommunityId, { readonly rumors: readonly PlainRumor[]; readonly fold: ControlFold }>();
  const forget = () => {
    // A fold that is still under way notes its result where nobody looks any more.
    answered = new Map();
    void ask('forget');
  };

  return async (id, input) => {
    registerExitReset('control folds', forget);
    const visit = answered;
    const before = visit.get(id);
    const added = before && addedRumors(before.rumors, input.rumors);
    let answer = added && (await ask({ ...input, rumors: added, follows: input.rumors.length - added.length }));
    if (!added || answer === 'unknown') answer = await ask({ ...input, follows: 0 });
    const fold = answer === 'same' ? before?.fold : typeof answer === 'object' ? taken(answer) : undefined;
    if (!fold) return (await importFold()).foldEntries(input);
    visit.set(id, { rumors: input.rumors, fold });
    return fold;
  };
}

function taken({ stateText, ...fold }: Extract<FolderAnswer, object>): ControlFold {
  noteFoldedText(fold.state, stateText);
  return fold;
}

/** The rumors after those that were there before; nothing when one of these has gone. */
function addedRumors(before: readonly PlainRumor[], rumors: readonly PlainRumor[]): readonly PlainRumor[] | undefined {
  const known = new Set(before.map(({ rumorId }) => rumorId));
  const added = rumors.filter(({ rumorId }) => !known.has(rumorId));
  return added.length === rumors.length - before.length ? added : undefined;
}

const startWorker = () =>
  new Worker(new URL('./control-fold.worker.ts', import.meta.url), { type: 'module', name: 'control-fold' });

export const foldInWorker = createControlFolder(createTimedWorker(startWorker, LIMIT_MS, undefined));

const askInPassing = createTimedWorker<FolderQuestion, FolderAnswer | undefined>(startWorker, LIMIT_MS, undefined, {
  endsIdle: true,
});

/** For a community that somebody only looks at: nothing of it stays in memory. */
export async function foldInPassing(input: ControlFoldInput): Promise<ControlFold | undefined> {
  const fold = await askInPassing({ ...input, follows: 0 });
  void askInPassing('forget');
  return typeof fold === 'object' ? fold : undefined;
}

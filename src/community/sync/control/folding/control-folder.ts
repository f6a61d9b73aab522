// A community can have many thousands of entries, so a worker folds them and the page stays responsive. If no worker
// answers, the page folds them itself.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { noteFoldedText } from '#src/core/store/fold-cache.ts';
import type { ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { type AskWorker, createTimedWorker } from '#src/media/workers/timed-worker.ts';
import { withStaleChunkReload } from '#src/shell/ui/parts/stale-build.ts';
import { applyChange, changeBetween } from './changes.ts';
import type {
  ControlFold,
  ControlFoldInput,
  FolderAnswer,
  FolderQuestion,
  FoldQuestion,
  FoldSettings,
  WrittenFold,
} from './types.ts';

/** Ten thousand entries take a slow phone a few seconds. */
const LIMIT_MS = 30_000;

const importFold = withStaleChunkReload(() => import('./fold-entries.ts'));

/** Callers have to wait for a fold before they start the next one of the same community. */
export type ControlFolder = (id: CommunityId, input: ControlFoldInput) => Promise<ControlFold>;

interface Answered {
  readonly rumors: readonly PlainRumor[];
  readonly settings: FoldSettings;
  readonly fold: ControlFold;
}

export function createControlFolder(ask: AskWorker<FolderQuestion, FolderAnswer | undefined>): ControlFolder {
  /** For each community, what the worker was given and what it returned. */
  let answered = new Map<CommunityId, Answered>();
  const forget = () => {
    // A new map, so that a fold still in progress stores its result in the abandoned one.
    answered = new Map();
    void ask('forget');
  };

  return async (id, input) => {
    registerExitReset('control folds', forget);
    const visit = answered;
    const { rumors, ...given } = input;
    // Copied, because the caller keeps adding to its own map.
    const settings = { ...given, floors: new Map(given.floors) };
    let before = visit.get(id);
    const added = before && addedRumors(before.rumors, rumors);
    let answer: FolderAnswer | undefined = 'unknown';
    if (before && added) {
      const change = changeBetween(before.settings, settings);
      answer = await ask({ id, rumors: added, follows: before.rumors.length, settings: change });
    }
    if (answer === 'unknown') {
      before = undefined;
      answer = await ask(wholeQuestion(id, input));
    }
    const fold = answer === 'same' ? before?.fold : typeof answer === 'object' ? taken(before, answer) : undefined;
    if (!fold) return (await importFold()).foldEntries(input);
    visit.set(id, { rumors, settings, fold });
    return fold;
  };
}

const wholeQuestion = (id: CommunityId, { rumors, ...settings }: ControlFoldInput): FoldQuestion => ({
  id,
  rumors,
  follows: 0,
  settings: { whole: settings },
});

function taken(before: Answered | undefined, { stateText, ...fold }: WrittenFold): ControlFold {
  const state = applyChange(before?.fold.state, fold.state) as ControlState;
  noteFoldedText(state, stateText);
  return { ...fold, state };
}

/** Returns the rumors that were added. `undefined` if there were none before, or if one was removed. */
function addedRumors(before: readonly PlainRumor[], rumors: readonly PlainRumor[]): readonly PlainRumor[] | undefined {
  if (before.length === 0) return undefined;
  const known = new Set(before.map(({ rumorId }) => rumorId));
  const added = rumors.filter(({ rumorId }) => !known.has(rumorId));
  return added.length === rumors.length - before.length ? added : undefined;
}

const startWorker = () =>
  new Worker(new URL('./control-fold.worker.ts', import.meta.url), { type: 'module', name: 'control-fold' });

const askFolder = createTimedWorker<FolderQuestion, FolderAnswer | undefined>(startWorker, LIMIT_MS, undefined);
export const foldInWorker = createControlFolder(askFolder);

/** Call it before requesting the entries of a new community, because loading the worker takes a while. */
export const prepareToFold = (): void => void askFolder('prepare');

const askInPassing = createTimedWorker<FolderQuestion, FolderAnswer | undefined>(startWorker, LIMIT_MS, undefined, {
  endsIdle: true,
});

/** For a community that is only previewed: nothing of it stays in memory. */
export async function foldInPassing(id: CommunityId, input: ControlFoldInput): Promise<ControlFold | undefined> {
  const answer = await askInPassing(wholeQuestion(id, input));
  void askInPassing('forget');
  return typeof answer === 'object' ? taken(undefined, answer) : undefined;
}

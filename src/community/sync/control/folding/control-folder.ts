// A community can have many thousands of entries, so a worker folds them and the page stays responsive. If no worker
// answers, the page folds them itself.
import { hexToBytes } from '@noble/hashes/utils.js';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { noteFoldedText } from '#src/core/store/fold-cache.ts';
import type { ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { type AskWorker, createTimedWorker } from '#src/media/workers/timed-worker.ts';
import { withStaleChunkReload } from '#src/shell/ui/parts/stale-build.ts';
import { applyChange, changeBetween } from './changes.ts';
import type {
  ChangedFold,
  ControlFold,
  ControlFoldInput,
  FolderAnswer,
  FolderQuestion,
  FoldQuestion,
  FoldSettings,
} from './types.ts';

/** Ten thousand entries take a slow phone a few seconds. */
const LIMIT_MS = 30_000;

const importFold = withStaleChunkReload(() => import('./fold-entries.ts'));

export interface ControlFolder {
  /** Callers have to wait for a fold before they start the next one of the same community. */
  readonly fold: (id: CommunityId, input: ControlFoldInput) => Promise<ControlFold>;
  /** Sends rumors of a new community ahead, while others are still on their way. */
  readonly collect: (id: CommunityId, owner: Pubkey, rumors: readonly PlainRumor[]) => void;
}

/** What the worker was given for a community, and what it returned. */
interface Sent {
  readonly rumors: readonly PlainRumor[];
  readonly settings?: FoldSettings;
  readonly fold?: ControlFold;
}

/** By state, when the worker's text of it is available. */
const textsNoted = new WeakMap<ControlState, Promise<void>>();

/** Resolves when storing the state no longer blocks the page, which would have to write out all of it. */
export const readyToStore = async (state: ControlState): Promise<void> => textsNoted.get(state);

export function createControlFolder(ask: AskWorker<FolderQuestion, FolderAnswer | undefined>): ControlFolder {
  let sent = new Map<CommunityId, Sent>();
  const forget = () => {
    // A new map, so that a fold still in progress stores its result in the abandoned one.
    sent = new Map();
    void ask('forget');
  };

  const collect: ControlFolder['collect'] = (id, owner, rumors) => {
    registerExitReset('control folds', forget);
    const before = sent.get(id);
    if (before?.fold || rumors.length === 0) return;
    const earlier = before?.rumors ?? [];
    sent.set(id, { rumors: [...earlier, ...rumors] });
    void ask({ id, rumors, follows: earlier.length, collecting: { communityId: hexToBytes(id), owner } });
  };

  const fold: ControlFolder['fold'] = async (id, input) => {
    registerExitReset('control folds', forget);
    const visit = sent;
    const { rumors, ...given } = input;
    // Copied, because the caller keeps adding to its own map.
    const settings = { ...given, floors: new Map(given.floors) };
    let before = visit.get(id);
    const added = before && addedRumors(before.rumors, rumors);
    let answer: FolderAnswer | undefined = 'unknown';
    if (before && added) {
      const change = before.settings ? changeBetween(before.settings, settings) : { whole: settings };
      answer = await ask({ id, rumors: added, follows: before.rumors.length, settings: change });
    }
    if (answer === 'unknown') {
      before = undefined;
      answer = await ask(wholeQuestion(id, input));
    }
    const result = answer === 'same' ? before?.fold : isFold(answer) ? taken(before, answer, rumors) : undefined;
    if (!result) return (await importFold()).foldEntries(input);
    visit.set(id, { rumors, settings, fold: result });
    // Questions are answered in order, so the state is still this one.
    if (answer !== 'same')
      textsNoted.set(
        result.state,
        ask({ textOf: id }).then((reply) => noteText(result.state, reply)),
      );
    return result;
  };
  return { fold, collect };
}

const wholeQuestion = (id: CommunityId, { rumors, ...settings }: ControlFoldInput): FoldQuestion => ({
  id,
  rumors,
  follows: 0,
  settings: { whole: settings },
});

const isFold = (answer: FolderAnswer | undefined): answer is ChangedFold =>
  typeof answer === 'object' && 'state' in answer;

/** The worker leaves the rumors out of its first answer, because the page has them. */
const taken = (before: Sent | undefined, fold: ChangedFold, rumors: readonly PlainRumor[]): ControlFold => ({
  ...fold,
  state: before?.fold
    ? (applyChange(before.fold.state, fold.state) as ControlState)
    : withRumors(applyChange(undefined, fold.state) as ControlState, rumors),
});

function withRumors(state: ControlState, rumors: readonly PlainRumor[]): ControlState {
  const byId = new Map<unknown, PlainRumor>(rumors.map((rumor) => [rumor.rumorId, rumor]));
  const headEditions = Array.from(
    state.headEditions,
    ([entity, edition]) => [entity, { ...edition, opened: byId.get(edition.opened)! }] as const,
  );
  return { ...state, headEditions: new Map(headEditions) };
}

function noteText(state: ControlState, answer: FolderAnswer | undefined): void {
  if (typeof answer === 'object' && 'text' in answer) noteFoldedText(state, answer.text);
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
export const { collect: collectForFold, fold: foldInWorker } = createControlFolder(askFolder);

/** Call it before requesting the entries of a new community, because loading the worker takes a while. */
export const prepareToFold = (): void => void askFolder('prepare');

const askInPassing = createTimedWorker<FolderQuestion, FolderAnswer | undefined>(startWorker, LIMIT_MS, undefined, {
  endsIdle: true,
});

/** For a community that is only previewed: nothing of it stays in memory. */
export async function foldInPassing(id: CommunityId, input: ControlFoldInput): Promise<ControlFold | undefined> {
  const answer = await askInPassing(wholeQuestion(id, input));
  void askInPassing('forget');
  return isFold(answer) ? taken(undefined, answer, input.rumors) : undefined;
}

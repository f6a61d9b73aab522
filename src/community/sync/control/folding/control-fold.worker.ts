// Folds the entries of communities outside of the page's thread. The worker keeps its input, so that later questions
// only contain what is new.
import { nowMs } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import type { ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import type { WorkerReport } from '#src/media/workers/timed-worker.ts';
import { applyChange, changeBetween } from './changes.ts';
import { foldEntries } from './fold-entries.ts';
import type { FolderAnswer, FolderQuestion, FoldSettings } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

interface Known {
  readonly rumors: readonly PlainRumor[];
  /** Absent until the first fold. */
  readonly answered?: {
    readonly settings: FoldSettings;
    readonly state: ControlState;
  };
}

/**
 * Folding what has arrived so far caches most of the work. After the first part, it waits for a pause, because it must
 * not delay the whole fold.
 */
const PAUSE_MS = 30;
let foldingAhead: ReturnType<typeof setTimeout> | undefined;

const communities = new Map<CommunityId, Known>();

function answerTo(question: FolderQuestion): FolderAnswer {
  clearTimeout(foldingAhead);
  if (question === 'forget') {
    communities.clear();
    void runExitResets();
    return 'forgotten';
  }
  if (question === 'prepare') return 'prepared';
  if ('textOf' in question) {
    const state = communities.get(question.textOf)?.answered?.state;
    return state ? { text: encodeFolded(state) } : 'unknown';
  }
  const { follows, id } = question;
  const before = follows > 0 ? communities.get(id) : undefined;
  if (follows !== (before?.rumors.length ?? 0)) return 'unknown';
  const rumors = [...(before?.rumors ?? []), ...question.rumors];
  if ('collecting' in question) {
    communities.set(id, { rumors });
    decodeControlEditions(question.rumors);
    const input = { ...question.collecting, rumors, floors: new Map(), heldChannels: [], nowMs: nowMs() };
    foldingAhead = setTimeout(() => foldEntries(input), before ? PAUSE_MS : 0);
    return 'prepared';
  }
  const answered = before?.answered;
  const settings = applyChange(answered?.settings, question.settings) as FoldSettings;
  const { state, ...rest } = foldEntries({ ...settings, rumors });
  const change = changeBetween(answered?.state, state);
  communities.set(id, { rumors, answered: { settings, state } });
  // Often only the hints in the settings differ, and the state stays the same. Then the page needn't process it again.
  return change ? { ...rest, state: answered ? change : { whole: withoutRumors(state) } } : 'same';
}

/** The page has the rumors, which are most of the state. */
const withoutRumors = (state: ControlState) => ({
  ...state,
  headEditions: new Map(
    Array.from(state.headEditions, ([entity, { opened, ...edition }]) => [
      entity,
      { ...edition, opened: opened.rumorId },
    ]),
  ),
});

const report = (message: WorkerReport<FolderAnswer>) => self.postMessage(message);

self.onmessage = ({ data: question }: MessageEvent<FolderQuestion>) => report({ answer: answerTo(question) });
// Deriving the ids of all entries is several times as fast with it.
void loadSignatureEngine();
report('ready');

// Folds the entries of communities outside of the page's thread. The worker keeps its input, so that later questions
// only contain what is new.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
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
    readonly stateText: string;
  };
}

const communities = new Map<CommunityId, Known>();

function answerTo(question: FolderQuestion): FolderAnswer {
  if (question === 'forget') {
    communities.clear();
    void runExitResets();
    return 'forgotten';
  }
  if (question === 'prepare') return 'prepared';
  const { follows, id } = question;
  const before = follows > 0 ? communities.get(id) : undefined;
  if (follows !== (before?.rumors.length ?? 0)) return 'unknown';
  const rumors = [...(before?.rumors ?? []), ...question.rumors];
  if ('isCollecting' in question) {
    communities.set(id, { rumors });
    decodeControlEditions(question.rumors);
    return 'prepared';
  }
  const answered = before?.answered;
  const settings = applyChange(answered?.settings, question.settings) as FoldSettings;
  const { state, ...rest } = foldEntries({ ...settings, rumors });
  const change = changeBetween(answered?.state, state);
  // Often only the hints in the settings differ, and the state stays the same. Then the page needn't process it again.
  const stateText = answered && !change ? answered.stateText : encodeFolded(state);
  communities.set(id, { rumors, answered: { settings, state, stateText } });
  return change ? { ...rest, state: change, stateText } : 'same';
}

const report = (message: WorkerReport<FolderAnswer>) => self.postMessage(message);

self.onmessage = ({ data: question }: MessageEvent<FolderQuestion>) => report({ answer: answerTo(question) });
report('ready');

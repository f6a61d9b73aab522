// Folds the entries of communities away from the page. It keeps what it was given, so that a later question brings only
// what is new.
import { bytesToHex } from '@noble/hashes/utils.js';
import { runExitResets } from '#src/core/exit-resets.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import type { ControlState, Hex64, PlainRumor } from '#src/community/protocol/types.ts';
import type { WorkerReport } from '#src/media/workers/timed-worker.ts';
import { foldEntries } from './fold-entries.ts';
import type { FolderAnswer, FolderQuestion } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

interface Answered {
  readonly rumors: readonly PlainRumor[];
  readonly state: ControlState;
  readonly stateText: string;
}

const communities = new Map<Hex64, Answered>();

function answerTo(question: FolderQuestion): FolderAnswer {
  if (question === 'forget') {
    communities.clear();
    void runExitResets();
    return 'forgotten';
  }
  const { communityId, follows } = question;
  const id = bytesToHex(communityId);
  const before = follows > 0 ? communities.get(id) : undefined;
  if (follows !== (before?.rumors.length ?? 0)) return 'unknown';
  const rumors = [...(before?.rumors ?? []), ...question.rumors];
  const fold = foldEntries({ ...question, rumors });
  const stateText = fold.state === before?.state ? before.stateText : encodeFolded(fold.state);
  communities.set(id, { rumors, state: fold.state, stateText });
  // What an earlier fold has left for this one often changes nothing, and the page would take in all of it anew.
  return stateText === before?.stateText ? 'same' : { ...fold, stateText };
}

const report = (message: WorkerReport<FolderAnswer>) => self.postMessage(message);

self.onmessage = ({ data: question }: MessageEvent<FolderQuestion>) => report({ answer: answerTo(question) });
report('ready');

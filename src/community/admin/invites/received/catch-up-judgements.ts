// The verdicts on channel keys that others have offered, by the id of the invite's wrap. Only kept in memory, so they
// are determined again after a reload.
import { useSyncExternalStore } from 'react';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { CatchUpJudgement } from './judge-catch-up.ts';

type Judgements = ReadonlyMap<string, CatchUpJudgement>;

let judgements: Judgements = new Map();
const changed = new Listeners();

export const getCatchUpJudgement = (wrapId: string): CatchUpJudgement | undefined => judgements.get(wrapId);

export function setCatchUpVerdict(wrapId: string, judgement: CatchUpJudgement): void {
  const known = judgements.get(wrapId);
  if (known?.verdict === judgement.verdict && known.channelIds.join() === judgement.channelIds.join()) return;
  registerExitReset('offered channel keys', reset);
  judgements = new Map(judgements).set(wrapId, judgement);
  changed.notify();
}

export const useCatchUpJudgements = (): Judgements => useSyncExternalStore(subscribe, () => judgements);

const subscribe = (listener: () => void) => changed.subscribe(listener);

function reset(): void {
  judgements = new Map();
  changed.notify();
}

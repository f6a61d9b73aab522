// The background's part of the walk through the history: it asks nobody, and rests between its steps.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { DM_HISTORY_PREFIX, dmHistoryTopic } from '#src/core/names/wire-scopes.ts';
import { forceSyncTopic, registerSyncTopic, wantSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import type { SyncRun } from '#src/core/sync/types.ts';
import { needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import type { Dm17Context } from '../types.ts';
import { dm17HistoryWalk } from './walk-history.ts';

/** Between two steps of an account whose signer is asked for each message. */
const ASKING_PAUSE_MS = 30_000;

const contexts = new Map<Pubkey, Dm17Context>();
let pause: ReturnType<typeof setTimeout> | undefined;

/** Walks through the account's history until the release. */
export function walkDmHistory(context: Dm17Context): Release {
  registerExitReset('private history', reset);
  registerSyncTopic(DM_HISTORY_PREFIX, { minIntervalMs: 5_000, staleAfterMs: 3_600_000, handler: walkTopic });
  contexts.set(context.self, context);
  const release = wantSyncTopic(dmHistoryTopic(context.self), 'prefetch');
  return () => {
    release();
    if (contexts.get(context.self) === context) contexts.delete(context.self);
  };
}

async function walkTopic({ signal, topic }: SyncRun): Promise<void> {
  const context = contexts.get(topic.slice(DM_HISTORY_PREFIX.length) as Pubkey);
  if (!context) throw new Error(`no DM history context for ${topic}`);
  const { hasFailed, hasMore, hasProgressed, opened, unopened } = await dm17HistoryWalk(context, { signal });
  if (signal.aborted) return;
  if (hasFailed && !hasProgressed) throw new Error('DM history walk made no progress');
  // What can't be opened is somebody else's, or junk: there is no hurry to get more of it.
  if (!hasMore || !hasProgressed || unopened > opened) return;
  clearTimeout(pause);
  if (!needsDecryptConsent(context.method)) forceSyncTopic(topic);
  else pause = setTimeout(() => forceSyncTopic(topic), ASKING_PAUSE_MS);
}

function reset(): void {
  clearTimeout(pause);
  contexts.clear();
}

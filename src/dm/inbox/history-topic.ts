// The background part of the history walk. It never prompts the user, and pauses between steps.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { DM_HISTORY_PREFIX, dmHistoryTopic } from '#src/core/names/wire-scopes.ts';
import { onRelayCooldownChange } from '#src/core/relay/relay-cooldown.ts';
import { forceSyncTopic, registerSyncTopic, wantSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import type { SyncRun } from '#src/core/sync/types.ts';
import { needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import type { Dm17Context } from '../types.ts';
import { isNoteToSelf } from '../conversation-key.ts';
import { loadDmRows } from '../store/conversation-list.ts';
import { dm17HistoryWalk, hasOlderWraps } from './walk-history.ts';

/** The pause between steps when a signer must be asked for each message, or when most wraps were junk. */
const PAUSE_MS = 30_000;

const contexts = new Map<Pubkey, Dm17Context>();
let pause: ReturnType<typeof setTimeout> | undefined;

/** Walks through the account's history until released. */
export function walkDmHistory(context: Dm17Context): Release {
  registerExitReset('private history', reset);
  registerSyncTopic(DM_HISTORY_PREFIX, { minIntervalMs: 5_000, staleAfterMs: 3_600_000, handler: walkTopic });
  contexts.set(context.self, context);
  const topic = dmHistoryTopic(context.self);
  const release = wantSyncTopic(topic, 'prefetch');
  const goOn = () => void hasOlderWraps(context).then((hasMore) => hasMore && forceSyncTopic(topic));
  // Resumes a walk that an earlier visit left unfinished, however fresh the topic is, and one that ended while a relay
  // was unreachable.
  goOn();
  const stopFollowing = onRelayCooldownChange(goOn);
  return () => {
    stopFollowing();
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
  if (!hasMore || !hasProgressed) return;
  // Anyone can bury an account's messages under junk, so an empty list proves nothing until the walk is complete.
  const isUrgent = unopened <= opened || (await hasNoConversations(context.self));
  clearTimeout(pause);
  if (isUrgent && !needsDecryptConsent(context.method)) forceSyncTopic(topic);
  else pause = setTimeout(() => forceSyncTopic(topic), PAUSE_MS);
}

/** Whether there are no conversations besides notes to self. */
export const hasNoConversations = async (self: Pubkey): Promise<boolean> =>
  (await loadDmRows(self)).every(({ key }) => isNoteToSelf(key, self));

function reset(): void {
  clearTimeout(pause);
  contexts.clear();
}

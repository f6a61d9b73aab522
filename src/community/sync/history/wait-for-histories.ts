import { sleep } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { historyContexts } from './channel-contexts.ts';
import { awaitHistories } from './unfinished-histories.ts';
import { loadScopeCursors } from './update-scope-cursor.ts';

const POLL_MS = 200;

/**
 * Resolves once each of these channels has been read on this device, at least its newest messages, or when aborted.
 * Doesn't wait for channels that aren't read in the background.
 */
export async function waitForHistories(channelIds: readonly ChannelId[], signal: AbortSignal): Promise<void> {
  const followed = channelIds.filter((id) => historyContexts.has(id));
  const release = awaitHistories(followed);
  try {
    while (!signal.aborted && (await loadScopeCursors(followed)).some((cursor) => !cursor || cursor.reopen)) {
      await sleep(POLL_MS, signal);
    }
  } finally {
    release();
  }
}

import { sleep, steadyMs } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { isPresentListWhole } from '#src/community/protocol/guestbook/given-roots.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { guestbookPlaneStatus } from '#src/community/sync/control/planes/plane-status.ts';
import { readFormerGuestbooks } from '#src/community/sync/control/planes/read-former-guestbooks.ts';
import { readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { readPresentList } from '#src/community/sync/control/planes/read-present-list.ts';
import { guestbookPages } from '#src/community/sync/control/planes/share-guestbook-walk.ts';
import { loadStoredGuestbook } from './guestbook-rumors-query.ts';
import { setPlaneMark } from './plane-marks.ts';
import { isGuestbookWalked } from './use-guestbook-walked.ts';

/** Many relays accept ten requests a minute, and other features need some of them. */
const SILENT_MS = 60_000;
const POLL_MS = 1_000;

export interface GuestbookWait {
  /** Called repeatedly with the number of entries received so far. */
  readonly onProgress?: ((entryCount: number) => void) | undefined;
  /** Aborting it ends the wait: the entries received by then are sufficient. */
  readonly enough?: AbortSignal | undefined;
}

/**
 * Reads the guestbook for a user who is waiting; otherwise the app only reads it when idle. Continues as long as pages
 * arrive. Resolves to false if no more arrive and no relay was read to the end.
 */
export async function walkGuestbook(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  { enough, onProgress }: GuestbookWait = {},
): Promise<boolean> {
  const { pk } = currentGuestbookStreamKey(community);
  const heardMs = () => guestbookPages(pk)?.heardMs ?? -Infinity;
  const onWalked = () => setPlaneMark(community, 'walked');
  for (let beganMs = -Infinity; !isGuestbookWalked(community) && heardMs() >= beganMs;) {
    beganMs = steadyMs();
    const controller = new AbortController();
    const signal = AbortSignal.any([controller.signal, ...(enough ? [enough] : [])]);
    const silence = async () => {
      while (!signal.aborted && steadyMs() - Math.max(beganMs, heardMs()) < SILENT_MS) {
        await sleep(POLL_MS, signal);
        onProgress?.(guestbookPages(pk)?.entryCount ?? 0);
      }
    };
    // A walk can stop before the end of the guestbook. The next one continues there.
    await Promise.race([readGuestbookPlane(pool, community, { onWalked }).catch(() => {}), silence()]);
    controller.abort();
    if (enough?.aborted) {
      await readPresentList(pool, community);
      return true;
    }
  }
  const { answered, unread } = guestbookPlaneStatus(community);
  // Relays that never answer aren't waited for.
  if (answered > 0 && unread === 0) onWalked();
  if (!isGuestbookWalked(community)) return false;
  if (isPresentListWhole(community, await loadStoredGuestbook(community))) return true;
  // A part of the current member list is lost. The previous list has nearly the same members.
  const isRead = readFormerGuestbooks(pool, community, (_, { epoch }) => epoch < community.rootEpoch - 1n);
  return Promise.race([isRead, ...(enough ? [untilAborted(enough)] : [])]);
}

const untilAborted = (signal: AbortSignal): Promise<true> =>
  new Promise((resolve) => {
    if (signal.aborted) resolve(true);
    else signal.addEventListener('abort', () => resolve(true), { once: true });
  });

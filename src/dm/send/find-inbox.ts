import { sleep } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { PeerRelaysUnclearError } from '#src/accounts/lists/dm-relays/peer-dm-relays.ts';
import type { DmDelivery } from './types.ts';

const FIRST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 60_000;

/**
 * The relays on which the reader wants to receive messages. As long as that isn't certain, this asks again, and the
 * message is shown as pending: on other relays it might never be read. `isWanted`: whether the message still has to be
 * sent.
 */
export async function findInbox(
  { inboxRelaysOf }: Pick<DmDelivery, 'inboxRelaysOf'>,
  reader: Pubkey,
  isWanted: () => boolean,
): Promise<readonly RelayUrl[]> {
  const account = getActivePubkey();
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
    try {
      return await inboxRelaysOf(reader);
    } catch (error) {
      if (!(error instanceof PeerRelaysUnclearError)) throw error;
    }
    await sleep(pauseMs);
    if (!isWanted() || getActivePubkey() !== account) throw new Error('The message is no longer to be sent');
  }
}

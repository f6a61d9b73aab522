// Splits announcements of new keys into parts that the relays accept. Some relays publish their size limit (NIP-11),
// others only reject larger messages.
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { fetchRelayInfo } from '#src/core/relay/relay-info.ts';
import { smallestRefusedBy } from '#src/core/relay/size-refusal.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { rekeyBudgetFor } from '#src/community/protocol/blobs/rekey-rumor.ts';
import type { Community, OpenedRumorRow, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { sendKeyRumor } from './send-key-rumor.ts';
import type { KeyAccess } from './types.ts';

const TOO_SMALL = {
  id: 'useRekey.relayTooSmall',
  defaultMessage:
    "{relay} can't keep this community's keys: it takes only short messages, and they grow with each change.",
};
/** After a dozen changes, the event with all of a community's keys in an account's list has this size. */
const KEYS_CHARS = 8_192;

/** The limits that relays publish, requested once per page. */
const publishedLimits = new Map<RelayUrl, Promise<number>>();

/**
 * Rejects with the given message if no relay accepts the part. If that was due to a relay's size limit, staff are told
 * which relay it was.
 */
export async function announcePart(
  { pool, user }: Pick<KeyAccess, 'pool' | 'user'>,
  { relays }: Pick<Community, 'relays'>,
  rumor: StreamRumor,
  streamKey: StreamKey,
  failure: string,
): Promise<OpenedRumorRow> {
  const sent = await sendKeyRumor(pool, relays, user.signer, rumor, streamKey);
  if (sent) return sent;
  await readLimits(relays);
  throw new Error(failure);
}

/** Maximum size of a part in bytes. */
export async function partBudget({ relays }: Pick<Community, 'relays'>): Promise<number> {
  const limits = await readLimits(relays);
  const roomy = limits.filter((limit) => limit >= KEYS_CHARS);
  // Ignores relays that can't store the keys anyway, so that parts needn't be smaller for them.
  return rekeyBudgetFor(roomy.length > 0 ? Math.min(...roomy) : Math.max(...limits));
}

/** The maximum message size of each relay. Warns staff about those that are too small. */
async function readLimits(relays: readonly RelayUrl[]): Promise<number[]> {
  const published = await Promise.all(relays.map(publishedLimit));
  return relays.map((relay, index) => {
    // A relay that rejected a message doesn't say by how much it was too large.
    const limit = Math.min(published[index]!, smallestRefusedBy(relay) / 2);
    if (limit < KEYS_CHARS) {
      toast({ title: translate(TOO_SMALL, { relay: new URL(relay).host }), variant: 'destructive' });
    }
    return limit;
  });
}

function publishedLimit(relay: RelayUrl): Promise<number> {
  const known = publishedLimits.get(relay);
  if (known) return known;
  const asked = fetchRelayInfo(relay).then(
    ({ limitation }) =>
      Math.min(limitation?.max_content_length || Infinity, limitation?.max_message_length || Infinity),
    () => {
      publishedLimits.delete(relay);
      return Infinity;
    },
  );
  publishedLimits.set(relay, asked);
  return asked;
}

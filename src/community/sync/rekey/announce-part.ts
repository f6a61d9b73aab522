// New keys leave in parts that the relays take. How long these may be, some relays say themselves (NIP-11), others only when
// they refuse one.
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
/** Each account has all keys of a community in one event, which is that long after a dozen changes. */
const KEYS_CHARS = 8_192;

/** What relays say of themselves, asked once for as long as the page is open. */
const toldLimits = new Map<RelayUrl, Promise<number>>();

/** Staff hear of a relay whose limit was the reason when no relay takes the part. Then it fails with the given text. */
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

/** How many bytes a part may have. */
export async function partBudget({ relays }: Pick<Community, 'relays'>): Promise<number> {
  const limits = await readLimits(relays);
  const roomy = limits.filter((limit) => limit >= KEYS_CHARS);
  // Nobody else has to read more parts for the sake of a relay that can't keep the keys anyway.
  return rekeyBudgetFor(roomy.length > 0 ? Math.min(...roomy) : Math.max(...limits));
}

/** The longest messages that relays take. Staff hear of those that are too short. */
async function readLimits(relays: readonly RelayUrl[]): Promise<number[]> {
  const told = await Promise.all(relays.map(toldLimit));
  return relays.map((relay, index) => {
    // How much less would do, a relay that has refused something doesn't say.
    const limit = Math.min(told[index]!, smallestRefusedBy(relay) / 2);
    if (limit < KEYS_CHARS) {
      toast({ title: translate(TOO_SMALL, { relay: new URL(relay).host }), variant: 'destructive' });
    }
    return limit;
  });
}

function toldLimit(relay: RelayUrl): Promise<number> {
  const known = toldLimits.get(relay);
  if (known) return known;
  const asked = fetchRelayInfo(relay).then(
    ({ limitation }) =>
      Math.min(limitation?.max_content_length || Infinity, limitation?.max_message_length || Infinity),
    () => {
      toldLimits.delete(relay);
      return Infinity;
    },
  );
  toldLimits.set(relay, asked);
  return asked;
}

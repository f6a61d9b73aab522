import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';

/** For tests: what relays keep after somebody had them delete the announcement of the community's next root. */
export function deletedAnnouncement({ id, root, rootEpoch }: Community): NostrEvent {
  const { pk, sk } = deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n);
  const tags = [['e', '1'.repeat(64)]];
  return signWithSecretKey({ kind: DELETION_KIND, content: '', tags, created_at: nowSeconds() }, sk, pk);
}

/** For tests: enough wraps to hide an announcement of new keys, so that devices go on looking for it. */
export function buriedAnnouncement({ id, root, rootEpoch }: Community): NostrEvent[] {
  const { pk, sk } = deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n);
  return Array.from({ length: 20 }, (_, index) =>
    signWithSecretKey({ kind: STREAM_WRAP_KIND, content: `${index}`, tags: [], created_at: nowSeconds() }, sk, pk),
  );
}

import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { reviewDecryptMemo } from '#src/core/store/memory-caches.ts';
import { buildApplicationQueue } from '#src/community/admin/apply/application-queue.ts';
import { readApplyRecords } from '#src/community/admin/apply/apply-records.ts';
import { applyFormKeysOf, applyRelays } from '#src/community/admin/apply/move-apply-form.ts';
import type { ApplicationQueueEntry, ApplyForm, OpenedRecord } from '#src/community/admin/apply/types.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { waitForStreamAuth } from '#src/community/sync/history/wait-for-stream-auth.ts';

/** Decrypts all records sent to the form's current and earlier keys. Rejects if no relay answered. */
export function readApplicationRecords(
  pool: ReadingPool,
  community: Community,
  form: ApplyForm,
  signal: AbortSignal,
): Promise<readonly OpenedRecord[]> {
  const relays = applyRelays(community, form);
  const keys = applyFormKeysOf(community);
  // Some relays only return encrypted events to their recipient.
  registerStreamAuthKeys(keys, relays);
  return readApplyRecords(pool, {
    memo: reviewDecryptMemo,
    readers: keys.map(({ pk, sk }) => ({ pubkey: pk, signer: new SecretKeySigner(sk) })),
    relays,
    powBits: form.pow,
    signal,
    beforeRelay: (relay) => waitForStreamAuth(relay, () => keys),
  });
}

/** Only counts reviews by members who may invite. */
export const queueOfStaff = (
  records: readonly OpenedRecord[],
  { banned, ownerHex, roster }: ControlState,
): ApplicationQueueEntry[] =>
  buildApplicationQueue(
    records,
    (reviewer) =>
      !banned.has(reviewer) && hasCommunityPermission(roster, reviewer, ownerHex, PERMISSIONS.CREATE_INVITE),
  );

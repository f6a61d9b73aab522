import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { reviewDecryptMemo } from '#src/core/store/memory-caches.ts';
import { buildApplicationQueue } from '#src/community/admin/apply/application-queue.ts';
import { fetchApplyWraps, openOnce, powBitsOf } from '#src/community/admin/apply/apply-records.ts';
import { applyFormKeysOf, applyRelays } from '#src/community/admin/apply/move-apply-form.ts';
import type { ApplicationQueueEntry, ApplyForm, ApplyFormKey, OpenedRecord } from '#src/community/admin/apply/types.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';

const MAX_WRAPS = 1_000;

/** All that the form's keys have received, opened. Fails when no relay has answered. */
export async function readApplicationRecords(
  pool: ReadingPool,
  community: Community,
  form: ApplyForm,
  signal: AbortSignal,
): Promise<readonly OpenedRecord[]> {
  const source = { relays: applyRelays(community, form), pow: form.pow };
  const keys = applyFormKeysOf(community);
  // Apart, so that nobody can hide new applications behind what is sent to old addresses.
  const groups = [keys.slice(0, 1), keys.slice(1)].filter(({ length }) => length > 0);
  return (await Promise.all(groups.map((some) => readRecords(pool, some, source, signal)))).flat();
}

/** What those who may invite have said of applications counts. */
export const queueOfStaff = (
  records: readonly OpenedRecord[],
  { ownerHex, roster }: ControlState,
): ApplicationQueueEntry[] =>
  buildApplicationQueue(records, (reviewer) =>
    hasCommunityPermission(roster, reviewer, ownerHex, PERMISSIONS.CREATE_INVITE),
  );

async function readRecords(
  pool: ReadingPool,
  keys: readonly ApplyFormKey[],
  { pow, relays }: { readonly relays: readonly string[]; readonly pow: number },
  signal: AbortSignal,
): Promise<OpenedRecord[]> {
  // Some relays hand sealed events to nobody but their recipient.
  registerStreamAuthKeys(keys, relays);
  const readers = keys.map(({ pk }) => pk);
  const wraps = await fetchApplyWraps(pool, readers, relays, MAX_WRAPS, signal);
  // Spam that has paid nothing costs nothing.
  const paid = wraps.filter((wrap) => powBitsOf(wrap) >= pow);
  const records: OpenedRecord[] = [];
  for (const { pk, sk } of keys) {
    const own = paid.filter(({ tags }) => tags.some(([name, value]) => name === 'p' && value === pk));
    records.push(...(await openOnce(reviewDecryptMemo, pk, new SecretKeySigner(sk), own)));
  }
  return records;
}

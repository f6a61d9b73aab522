// What an account has started and only this device can finish. It gets a last chance before a logout.
import { readLongFollowList } from '#src/accounts/lists/follows/long-follow-list.ts';
import { getLogins, readStoredLogins } from '#src/accounts/login/logins.ts';
import { ConfigDoc } from '#src/accounts/settings/sync/config-doc.ts';
import { CONFIG_DOC_NAMES } from '#src/accounts/settings/sync/config-fields.ts';
import { finishDelayedJobs } from '#src/accounts/settings/sync/delayed-job.ts';
import {
  latestOutboxEntry,
  outboxEntriesOf,
  outboxReady,
  removeOutboxEntry,
} from '#src/community/sync/outbox/channel-outbox.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { readDeviceCopy } from '#src/community/sync/list/device-copy.ts';
import { listOpenRefoundings } from '#src/community/sync/rekey/refound-journal.ts';
import { withdrawMessage } from '#src/community/sync/send/withdraw-message.ts';
import { listReadCuts } from '#src/community/sync/rekey/read-cut-records.ts';
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { CHANNEL_OUTBOX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { hasUntakenEvents } from '#src/core/publish/outbox.ts';
import { sendOutboxNow } from '#src/core/publish/send-outbox.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { isAwaitingInboxes } from '#src/dm/send/await-inbox.ts';
import { countUnsentDms, discardUnsentDms } from '#src/dm/send/unsent-dms.ts';
import { paymentNotesOf } from '#src/wallet/payments/payment-notes.ts';

export interface Unsent {
  readonly messages: number;
  /** Whether private messages may not have reached their readers, whose relays aren't known yet. */
  readonly seeksReaders: boolean;
  /** Settings, lists or the profile. */
  readonly hasChanges: boolean;
  /** Whether a community is waiting for new keys that only this device can provide. */
  readonly owesKeys: boolean;
  /** Whether the outcome of a payment is unknown, which only this device can find out. */
  readonly isPaying: boolean;
}

export const NOTHING_UNSENT: Unsent = {
  messages: 0,
  seeksReaders: false,
  hasChanges: false,
  owesKeys: false,
  isPaying: false,
};

const TIMEOUT_MS = 5_000;
const POLL_MS = 200;

/** Resolves to what is still unfinished after a few seconds. Rejects if the device can't tell. */
export async function sendLastWords(
  nostr: RelayPool,
  pubkey: Pubkey,
  { getConfig, updateConfig }: Pick<AppContextValue, 'getConfig' | 'updateConfig'>,
): Promise<Unsent> {
  const areSettingsOwed = () =>
    getConfig().automaticSettingsSync &&
    CONFIG_DOC_NAMES.some((name) => new ConfigDoc(name, pubkey, updateConfig).isOnlyHere());
  const [areSettingsSaved, owesKeys] = await Promise.all([
    finishDelayedJobs(TIMEOUT_MS, areSettingsOwed),
    waitForKeys(pubkey),
    sendOutboxNow(nostr, TIMEOUT_MS),
  ]);
  const logins = await readStoredLogins().catch(getLogins);
  // Another login of the same account finishes it later.
  if (logins.filter((login) => login.pubkey === pubkey).length > 1) return NOTHING_UNSENT;
  const areEventsOnlyHere = (await hasUntakenEvents(pubkey)) || (await readLongFollowList(pubkey)) !== undefined;
  return {
    messages: await countUnsentMessages(pubkey),
    seeksReaders: await isAwaitingInboxes(pubkey),
    hasChanges: !areSettingsSaved || areEventsOnlyHere,
    owesKeys,
    isPaying: await isPaymentOpen(pubkey),
  };
}

async function isPaymentOpen(pubkey: Pubkey): Promise<boolean> {
  const notes = await paymentNotesOf(pubkey)
    .list()
    .catch(() => []); // Unknown while the device's secrets are locked.
  return notes.some(({ state }) => state === 'under-way');
}

/** Another tab may be working on them. Resolves to whether they are still missing. */
async function waitForKeys(pubkey: Pubkey): Promise<boolean> {
  const endMs = steadyMs() + TIMEOUT_MS;
  while (await areKeysOwed(pubkey)) {
    if (steadyMs() > endMs) return true;
    await sleep(POLL_MS);
  }
  return false;
}

async function areKeysOwed(pubkey: Pubkey): Promise<boolean> {
  const [cuts, refoundings, copy] = await Promise.all([
    listReadCuts(pubkey),
    listOpenRefoundings(pubkey),
    readDeviceCopy(pubkey).catch(() => undefined),
  ]);
  for (const { community_id: communityId } of copy?.list.entries ?? []) {
    const state = await loadFoldedControlState(communityId as CommunityId);
    // Users without this permission can't finish it any more.
    if (!state || !hasCommunityPermission(state.roster, pubkey, state.ownerHex, PERMISSIONS.BAN)) continue;
    const isBanned = (target: Pubkey) => state.banned.has(target);
    const isCutOwed = cuts.some(([id, { targets }]) => id === communityId && targets.some(isBanned));
    if (isCutOwed || refoundings.includes(communityId as CommunityId)) return true;
  }
  return false;
}

/** Rejects if the device can't read what it has stored. */
export async function countUnsentMessages(pubkey: Pubkey): Promise<number> {
  // The outbox itself would be empty.
  await getLocalDb().kv.list({ prefix: CHANNEL_OUTBOX_PREFIX });
  await outboxReady();
  return unsentEntries(pubkey).length + (await countUnsentDms(pubkey));
}

/** Call it after telling the user that these are lost. They must not be sent if the account returns. */
export async function discardUnsentMessages(pubkey: Pubkey): Promise<void> {
  await outboxReady();
  const entries = unsentEntries(pubkey);
  const ids = entries.map(({ rumorId }) => rumorId);
  for (const id of ids) removeOutboxEntry(id);
  // The page reloads soon. Reading them after the deletion ensures that it is complete.
  await Promise.all([
    discardUnsentDms(pubkey),
    ...ids.map(latestOutboxEntry),
    // If another account remains, the communities stay on the device and would show these messages as sent.
    ...entries.map(({ channelIdHex, communityIdHex, rumorId }) =>
      withdrawMessage(communityIdHex, channelIdHex, rumorId).catch(() => {}),
    ),
  ]);
}

const unsentEntries = (pubkey: Pubkey) => outboxEntriesOf(pubkey).filter(({ state }) => state !== 'verifying');

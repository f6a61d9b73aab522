// What an account has begun and only this device can end. It gets a last chance before somebody logs out.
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
import { listReadCuts } from '#src/community/sync/wire/read-cut-records.ts';
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { hasUntakenEvents } from '#src/core/publish/outbox.ts';
import { sendOutboxNow } from '#src/core/publish/send-outbox.ts';
import { countUnsentLetters, discardUnsentLetters } from '#src/dm/send/unsent-letters.ts';
import { paymentNotesOf } from '#src/wallet/payments/payment-notes.ts';

export interface Unsent {
  readonly messages: number;
  /** Settings, lists or the profile. */
  readonly hasChanges: boolean;
  /** A community waits for new keys that only this device can give it. */
  readonly owesKeys: boolean;
  /** Nobody knows yet whether the money of a payment has left, and only this device asks. */
  readonly isPaying: boolean;
}

const TIMEOUT_MS = 5_000;
const LOOK_MS = 200;

/** Resolves with what is left after a few seconds. */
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
  const areSettingsLost = !areSettingsSaved && logins.filter((login) => login.pubkey === pubkey).length < 2;
  // Beside another account signed events stay on the device, and go out from there.
  const areEventsLost = logins.length < 2 && (await hasUntakenEvents());
  return {
    messages: await countUnsentMessages(pubkey),
    hasChanges: areSettingsLost || areEventsLost,
    owesKeys,
    isPaying: await isPaymentOpen(pubkey),
  };
}

async function isPaymentOpen(pubkey: Pubkey): Promise<boolean> {
  const notes = await paymentNotesOf(pubkey)
    .list()
    .catch(() => []); // While the device's secrets are locked nobody can tell.
  return notes.some(({ state }) => state === 'under-way');
}

/** Some tab may be at it. Resolves to whether they are still owed. */
async function waitForKeys(pubkey: Pubkey): Promise<boolean> {
  const endMs = steadyMs() + TIMEOUT_MS;
  while (await areKeysOwed(pubkey)) {
    if (steadyMs() > endMs) return true;
    await sleep(LOOK_MS);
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
    // Whoever has lost the right can't end it any more.
    if (!state || !hasCommunityPermission(state.roster, pubkey, state.ownerHex, PERMISSIONS.BAN)) continue;
    const isBanned = (target: Pubkey) => state.banned.has(target);
    const isCutOwed = cuts.some(([id, { targets }]) => id === communityId && targets.some(isBanned));
    if (isCutOwed || refoundings.includes(communityId as CommunityId)) return true;
  }
  return false;
}

export async function countUnsentMessages(pubkey: Pubkey): Promise<number> {
  await outboxReady();
  return unsentEntries(pubkey).length + (await countUnsentLetters(pubkey));
}

/** Somebody has heard that these are lost. They must not go out when the account comes back. */
export async function discardUnsentMessages(pubkey: Pubkey): Promise<void> {
  await outboxReady();
  const entries = unsentEntries(pubkey);
  const ids = entries.map(({ rumorId }) => rumorId);
  for (const id of ids) removeOutboxEntry(id);
  // The page starts again soon: what is read after the deletion tells that it has been done.
  await Promise.all([
    discardUnsentLetters(pubkey),
    ...ids.map(latestOutboxEntry),
    // Beside another account the communities stay on the device, and would show them as sent.
    ...entries.map(({ channelIdHex, communityIdHex, rumorId }) =>
      withdrawMessage(communityIdHex, channelIdHex, rumorId).catch(() => {}),
    ),
  ]);
}

const unsentEntries = (pubkey: Pubkey) => outboxEntriesOf(pubkey).filter(({ state }) => state !== 'verifying');

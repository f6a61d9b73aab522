// What an account has written or chosen and only this device has. It gets a last chance before somebody logs out.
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
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { hasUntakenEvents } from '#src/core/publish/outbox.ts';
import { sendOutboxNow } from '#src/core/publish/send-outbox.ts';
import { countUnsentLetters, discardUnsentLetters } from '#src/dm/send/unsent-letters.ts';

export interface Unsent {
  readonly messages: number;
  /** Settings, lists or the profile. */
  readonly hasChanges: boolean;
}

const TIMEOUT_MS = 5_000;

/** Resolves with what is left after a few seconds. */
export async function sendLastWords(
  nostr: RelayPool,
  pubkey: Pubkey,
  { getConfig, updateConfig }: Pick<AppContextValue, 'getConfig' | 'updateConfig'>,
): Promise<Unsent> {
  const areSettingsOwed = () =>
    getConfig().automaticSettingsSync &&
    CONFIG_DOC_NAMES.some((name) => new ConfigDoc(name, pubkey, updateConfig).isOnlyHere());
  const [areSettingsSaved] = await Promise.all([
    finishDelayedJobs(TIMEOUT_MS, areSettingsOwed),
    sendOutboxNow(nostr, TIMEOUT_MS),
  ]);
  const isLost = !areSettingsSaved || (await hasUntakenEvents());
  // Beside another account all of it stays on the device, and goes out from there.
  return { messages: await countUnsentMessages(pubkey), hasChanges: isLost && (await isOnlyLogin()) };
}

export async function countUnsentMessages(pubkey: Pubkey): Promise<number> {
  await outboxReady();
  return unsentEntries(pubkey).length + (await countUnsentLetters(pubkey));
}

/** Somebody has heard that these are lost. They must not go out when the account comes back. */
export async function discardUnsentMessages(pubkey: Pubkey): Promise<void> {
  await outboxReady();
  const ids = unsentEntries(pubkey).map(({ rumorId }) => rumorId);
  for (const id of ids) removeOutboxEntry(id);
  // The page starts again soon: what is read after the deletion tells that it has been done.
  await Promise.all([discardUnsentLetters(pubkey), ...ids.map(latestOutboxEntry)]);
}

const unsentEntries = (pubkey: Pubkey) => outboxEntriesOf(pubkey).filter(({ state }) => state !== 'verifying');

const isOnlyLogin = async (): Promise<boolean> => (await readStoredLogins().catch(getLogins)).length < 2;

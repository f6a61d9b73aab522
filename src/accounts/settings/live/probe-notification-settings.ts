import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { legacySettingsDocTag } from '../documents/legacy-settings-docs.ts';
import { settingsDocFilter } from '../documents/read-settings-doc.ts';
import { hasSplitFields, validateSettingsDoc } from '../documents/settings-doc.ts';
import { allKeyrings, type SettingsKeys } from '../keys/settings-keyring.ts';
import { APP_DATA_KIND, dTagOf, isSettingsRoot, settingsRootTags } from '../keys/settings-root.ts';

export type NotificationSettingsPresence = 'present' | 'absent' | 'unknown';

const OWN_TAGS = [legacySettingsDocTag('notifications'), legacySettingsDocTag('metadata')];

/** Whether the account has notification settings. "absent" only if all of its relays have answered. */
export async function probeNotificationSettings(
  pool: ReadingPool,
  relays: readonly string[],
  { pubkey, signer }: SignedInUser,
  keys: SettingsKeys,
  signal: AbortSignal,
): Promise<NotificationSettingsPresence> {
  // A relay that has been unreachable for a while may be gone for good, and would leave the result unknown forever.
  const urls = normalizeRelayList(relays).filter((relay) => !isRelayCoolingDown(relay));
  if (urls.length === 0) return 'unknown';
  const documents = allKeyrings(keys).map(({ settings }) => settings.notifications);
  const rootTags = settingsRootTags().map(([, d = '']) => d);
  const own = { kinds: [APP_DATA_KIND], authors: [pubkey], '#d': [...OWN_TAGS, ...rootTags] };
  const filters = [own, ...documents.map(settingsDocFilter)];
  // Not cached: the settings sync would consider stored events as already known.
  const { answered, events } = await queryRelaySet(pool, urls, filters, signal, { cache: false });
  if (answered.length < urls.length) return 'unknown';

  const hasDocument = events.some(
    (event) => event.pubkey !== pubkey || dTagOf(event) === legacySettingsDocTag('notifications'),
  );
  if (hasDocument) return 'present';
  // There may be settings under a root that this device can't decrypt yet.
  if (documents.length === 0 && events.some(isSettingsRoot)) return 'unknown';
  const [metadata] = events.filter((event) => dTagOf(event) === legacySettingsDocTag('metadata')).toSorted(newerFirst);
  return metadata?.content ? probeLegacyMetadata(metadata, signer) : 'absent';
}

async function probeLegacyMetadata(event: Rumor, { nip44 }: Signer): Promise<NotificationSettingsPresence> {
  const text = await nip44?.decrypt(event.pubkey, event.content).catch(() => undefined);
  const fields = parseJsonObject(text ?? '');
  if (!fields) return 'unknown';
  return hasSplitFields(validateSettingsDoc(fields).doc, 'notifications') ? 'present' : 'absent';
}

import { sleep } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { type AuthorProfile, parseAuthorEvent } from '#src/core/profiles/author-profile.ts';
import { disambiguateName, learnAuthorName, learnStoredNames } from '#src/core/profiles/namesakes.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { RelayConnection } from '#src/core/relay/relay-connection.ts';
import { getEventStore } from '#src/core/store/event-store.ts';

const PROFILE_KIND = 0;
/** A notification without a name is better than a late one. */
const PATIENCE_MS = 2_500;
const MAX_RELAYS = 4;

export interface PersonShown {
  readonly name?: string | undefined;
  readonly avatar?: string | undefined;
}

interface ProfileSources {
  readonly mediaPolicy: MediaPolicy;
  readonly profileRelays: readonly RelayUrl[];
}

/** Names and avatars by public key, from this device's database or else the account's relays. */
export async function findProfiles(
  pubkeys: readonly string[],
  { mediaPolicy, profileRelays }: ProfileSources,
): Promise<ReadonlyMap<string, PersonShown>> {
  const found = new Map<string, Rumor>();
  const add = (events: readonly Rumor[]) => {
    for (const event of events) {
      if ((found.get(event.pubkey)?.created_at ?? -1) < event.created_at) found.set(event.pubkey, event);
    }
  };
  const filterOf = (authors: readonly string[]) => ({ kinds: [PROFILE_KIND], authors });
  const readDevice = async () => {
    const store = await getEventStore();
    add(await store.query([filterOf(pubkeys)]));
    await learnStoredNames(store);
  };
  await Promise.race([readDevice().catch(() => {}), sleep(PATIENCE_MS)]);
  const missing = pubkeys.filter((pubkey) => !found.has(pubkey));
  if (missing.length > 0) add(await askRelays(profileRelays.slice(0, MAX_RELAYS), filterOf(missing)));
  const profiles = Array.from(found, ([pubkey, event]) => [pubkey, parseAuthorEvent(event)] as const);
  for (const [pubkey, profile] of profiles) learnAuthorName(pubkey, profile);
  return new Map(profiles.map(([pubkey, profile]) => [pubkey, personOf(pubkey, profile, mediaPolicy)]));
}

/** Resolves to the first non-empty answer, or else an empty list. */
async function askRelays(
  relays: readonly RelayUrl[],
  filter: { readonly kinds: number[]; readonly authors: readonly string[] },
) {
  const connections = relays.map((url) => new RelayConnection(url));
  const ask = async (connection: RelayConnection) => {
    const events = await connection.query([filter], { signal: AbortSignal.timeout(PATIENCE_MS) });
    if (events.length === 0) throw new Error('Nobody known there');
    return events;
  };
  try {
    return await Promise.any(connections.map(ask));
  } catch {
    return [];
  } finally {
    for (const connection of connections) void connection.close();
  }
}

function personOf(pubkey: string, { imeta, metadata }: AuthorProfile, mediaPolicy: MediaPolicy): PersonShown {
  const name = visibleName(metadata?.name ?? '') || visibleName(metadata?.display_name ?? '');
  const picture = imeta?.picture?.encryption ? undefined : metadata?.picture;
  return {
    name: name ? disambiguateName(pubkey, name) : undefined,
    avatar: picture?.startsWith('https://') ? policyMediaUrl(picture, mediaPolicy) : undefined,
  };
}

// The names of users in notifications. What isn't stored on the device is looked up only briefly, or left out.
import type { QueryClient } from '@tanstack/react-query';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import type { AuthorProfile } from '#src/core/profiles/author-profile.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { seedAuthorProfile } from '#src/core/profiles/profile-sync.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { joinParticipantNames, namedParticipants } from '#src/dm/participant-names.ts';
import { profileDisplayName, spokenName } from '#src/shell/ui/people/display-name.ts';
import { extractNostrMentions } from '../text/notification-text.ts';

const MAX_MENTIONS = 8;
const LOOKUP_TIMEOUT_MS = 2_500;
const LOOKUP_FRESH_MS = 600_000;

const lookupKey = (pubkey: string) => ['notification-author', pubkey] as const;

export interface PeopleSources {
  readonly nostr: RelayPool;
  readonly queryClient: QueryClient;
  readonly mediaPolicy: MediaPolicy;
}

export interface AuthorIdentity {
  readonly name: string;
  /** Whether the user has chosen a name. */
  readonly named: boolean;
  readonly avatar: string | undefined;
}

export async function authorIdentity(
  { mediaPolicy, queryClient }: Omit<PeopleSources, 'nostr'>,
  pubkey: string,
): Promise<AuthorIdentity> {
  const { imeta, metadata } = await readProfile(queryClient, pubkey);
  const { display_name: displayName, name, picture } = metadata ?? {};
  const isPublic = picture?.startsWith('https://') && !imeta?.picture?.encryption;
  return {
    name: spokenName(profileDisplayName(metadata, pubkey), pubkey),
    named: Boolean(name || displayName),
    avatar: isPublic ? policyMediaUrl(picture, mediaPolicy) : undefined,
  };
}

/** Requests the profiles that this device doesn't have. A new device may have none yet when it notifies. */
export async function lookUpPeople(sources: PeopleSources, pubkeys: readonly string[]): Promise<void> {
  const lookUp = async (pubkey: string) => {
    const { named } = await authorIdentity(sources, pubkey);
    if (named) return;
    await sources.queryClient.fetchQuery({
      queryKey: lookupKey(pubkey),
      queryFn: () => fetchProfiles(sources, [pubkey]).then(() => true),
      staleTime: LOOKUP_FRESH_MS,
      networkMode: 'always', // It ends by itself.
    });
  };
  await Promise.all(pubkeys.map(lookUp));
}

/** The name of a private conversation with several people; undefined when there is only one. */
export async function groupConversationName(
  sources: Omit<PeopleSources, 'nostr'>,
  peers: readonly string[],
): Promise<string | undefined> {
  if (peers.length < 2) return undefined;
  const people = await Promise.all(namedParticipants(peers).map((peer) => authorIdentity(sources, peer)));
  return joinParticipantNames(
    people.map(({ name }) => name),
    peers.length,
  );
}

/**
 * The names of the users mentioned in a text, by public key. Unknown ones are requested from relays once, all together.
 */
export async function mentionNames(sources: PeopleSources, content: string): Promise<ReadonlyMap<string, string>> {
  const pubkeys = extractNostrMentions(content).slice(0, MAX_MENTIONS);
  const known = await namesOf(sources, pubkeys);
  const missing = pubkeys.filter((pubkey) => !known.has(pubkey));
  if (missing.length === 0) return known;
  await fetchProfiles(sources, missing);
  return new Map([...known, ...(await namesOf(sources, missing))]);
}

async function namesOf(sources: PeopleSources, pubkeys: readonly string[]): Promise<Map<string, string>> {
  const people = await Promise.all(pubkeys.map((pubkey) => authorIdentity(sources, pubkey)));
  return new Map(people.flatMap(({ name, named }, at) => (named ? [[pubkeys[at] ?? '', name] as const] : [])));
}

async function fetchProfiles({ nostr, queryClient }: PeopleSources, authors: readonly string[]): Promise<void> {
  try {
    const filter = { kinds: [0], authors: [...authors], limit: authors.length };
    const found = await nostr.query([filter], { signal: AbortSignal.timeout(LOOKUP_TIMEOUT_MS) });
    const store = await getEventStore();
    for (const event of found.filter(({ pubkey }) => authors.includes(pubkey))) {
      seedAuthorProfile(queryClient, event.pubkey, event);
      void store.event(event).catch(() => {}); // The next lookup fetches it again.
    }
  } catch {
    // The text then shows the mention as written.
  }
}

async function readProfile(queryClient: QueryClient, pubkey: string): Promise<AuthorProfile> {
  try {
    return await queryClient.fetchQuery(authorQueryOptions(queryClient, getEventStore(), pubkey));
  } catch {
    return {};
  }
}

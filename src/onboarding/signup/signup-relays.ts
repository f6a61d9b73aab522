// The relays of a new account, and the lists that publish them.
import { nowSeconds } from '#src/core/clock.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import {
  DEFAULT_APP_RELAYS,
  DEFAULT_DM_RELAYS,
  DEFAULT_SEARCH_RELAYS,
  PROFILE_LOOKUP_RELAYS,
} from '#src/core/config/relays.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { DEFAULT_BLOSSOM_SERVERS } from '#src/core/media/media-servers.ts';
import { RELAY_LIST_KIND, relayListTags } from '#src/core/relay/relay-list.ts';
import { DM_RELAY_LIST_KIND } from '#src/accounts/lists/dm-relays/dm-relay-list.ts';
import { MEDIA_SERVER_LIST_KIND } from '#src/accounts/lists/media-servers/media-server-list.ts';
import { SEARCH_RELAY_LIST_KIND } from '#src/accounts/lists/search-relays/search-relay-list.ts';

export interface SignupRelaySet {
  readonly home: readonly RelayUrl[];
  readonly dm: readonly RelayUrl[];
  readonly search: readonly RelayUrl[];
  /** Media servers. */
  readonly blossom: readonly string[];
  readonly community: readonly RelayUrl[];
  readonly broadcast: readonly RelayUrl[];
}

type RelayConfig = Pick<AppConfig, 'searchRelays' | 'communityRelays' | 'broadcastRelays'>;

/** `candidates`: the home relays from an invitation or from the app's settings. */
export function signupRelaySet(candidates: readonly string[], config: RelayConfig): SignupRelaySet {
  const wanted = normalizeRelayList(candidates);
  const home = wanted.length > 0 ? wanted : normalizeRelayList(DEFAULT_APP_RELAYS);
  const search = normalizeRelayList(config.searchRelays);
  return {
    home,
    dm: normalizeRelayList([...home, ...DEFAULT_DM_RELAYS]),
    search: search.length > 0 ? search : normalizeRelayList(DEFAULT_SEARCH_RELAYS),
    blossom: [...DEFAULT_BLOSSOM_SERVERS],
    community: normalizeRelayList(config.communityRelays),
    broadcast: normalizeRelayList(config.broadcastRelays),
  };
}

export interface AddressedEvent {
  readonly event: NostrEvent;
  readonly relays: readonly string[];
}

export interface SignupEvents {
  readonly events: readonly AddressedEvent[];
  /** The same data for the settings of this device. */
  readonly configSeed: Partial<AppConfig>;
  /** Relays where others search for users. */
  readonly discoverable: readonly RelayUrl[];
}

/** Creates one list of each kind. Empty ones are left out. */
export async function buildSignupRelayEvents(signer: Signer, set: SignupRelaySet): Promise<SignupEvents> {
  const { home, dm, search, blossom, community, broadcast } = set;
  const created_at = nowSeconds();
  const discoverable = normalizeRelayList([...home, ...PROFILE_LOOKUP_RELAYS]);
  const relays = home.map((url) => ({ url, read: true, write: true }));
  const publish = async (kind: number, tags: string[][], to: readonly string[]): Promise<AddressedEvent | undefined> =>
    tags.length > 0
      ? { event: await signer.signEvent({ kind, content: '', tags, created_at }), relays: to }
      : undefined;
  const relayList = await publish(RELAY_LIST_KIND, relayListTags(relays), discoverable);
  const dmList = await publish(DM_RELAY_LIST_KIND, tagsOf('relay', dm), discoverable);
  const searchList = await publish(SEARCH_RELAY_LIST_KIND, tagsOf('relay', search), home);
  const mediaList = await publish(MEDIA_SERVER_LIST_KIND, tagsOf('server', blossom), home);
  return {
    events: [relayList, dmList, searchList, mediaList].filter((event) => event !== undefined),
    discoverable,
    configSeed: {
      appRelays: home,
      dmRelays: dm,
      searchRelays: search,
      communityRelays: community,
      broadcastRelays: broadcast,
      ...(relayList && {
        relayMetadata: {
          relays,
          updatedAt: created_at,
          eventId: relayList.event.id,
          pubkey: relayList.event.pubkey,
        },
      }),
      ...(mediaList && {
        blossomServerMetadata: { servers: blossom, updatedAt: created_at, eventId: mediaList.event.id },
      }),
    },
  };
}

const tagsOf = (name: string, values: readonly string[]): string[][] => values.map((value) => [name, value]);

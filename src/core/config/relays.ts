// The default relays of this deployment. Users can choose others in their settings.
import type { RelayUrl } from '../contracts/ids.ts';
import { getBuildConfig } from './build-config.ts';
import { BROADCAST_RELAY, CODED_RELAYS, DIRECT_MESSAGE_RELAYS, GIT_INDEX, PROFILE_RELAYS } from './deployment.ts';
import { normalizeRelayList, normalizeRelayUrl, parseRelayCsv } from './relay-url.ts';

/** Invite links refer to these relays by their codes, whatever a deployment sets as `RELAYS`. */
export const DEFAULT_RELAY_CODES = CODED_RELAYS as unknown as Readonly<Record<1 | 2 | 3 | 4, RelayUrl>>;
/** In the order of their codes. */
export const DEFAULT_RELAYS: readonly RelayUrl[] = Object.values(DEFAULT_RELAY_CODES);

/** The relays configured by the deployment. Third-party relays are used only if `RELAYS` is empty. */
export const CONFIGURED_RELAYS: readonly RelayUrl[] = parseRelayCsv(getBuildConfig('RELAYS') ?? '');

const named = CONFIGURED_RELAYS.length > 0;
const { 1: first, 2: second, 3: third, 4: fourth } = DEFAULT_RELAY_CODES;

export const DEFAULT_COMMUNITY_RELAYS = named ? CONFIGURED_RELAYS : DEFAULT_RELAYS;
export const DEFAULT_APP_RELAYS = named ? CONFIGURED_RELAYS : [third, fourth, first, second];
export const DEFAULT_SEARCH_RELAYS = named ? CONFIGURED_RELAYS : [third, fourth];
/** Receive a copy of what an account publishes about itself. */
export const DEFAULT_BROADCAST_RELAYS = named ? [] : normalizeRelayList([BROADCAST_RELAY]);
/** Added to the home relays in the direct-message relay list of a new account. */
export const DEFAULT_DM_RELAYS = named ? [] : normalizeRelayList(DIRECT_MESSAGE_RELAYS);
/** Queried for the profiles and relay lists of accounts that are new to this device. */
export const PROFILE_LOOKUP_RELAYS = named ? [] : normalizeRelayList(PROFILE_RELAYS);
/** Indexes git repositories. Empty when there is none. */
export const GIT_INDEX_RELAY: RelayUrl | '' =
  normalizeRelayUrl(getBuildConfig('GIT_INDEX_RELAY') ?? (named ? '' : GIT_INDEX)) ?? '';

export const isGitIndexRelay = (relay: string): boolean =>
  GIT_INDEX_RELAY !== '' && normalizeRelayUrl(relay) === GIT_INDEX_RELAY;

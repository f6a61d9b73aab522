// The relay list that an account publishes (NIP-65). Its devices and other apps follow the list, so it may only contain
// relays that have the account's setup.
import { nowSeconds } from '#src/core/clock.ts';
import { publishedWriteRelays } from '#src/core/config/account-relays.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { PROFILE_LOOKUP_RELAYS } from '#src/core/config/relays.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { publishTimeoutFor } from '#src/core/publish/publish-timeout.ts';
import { type RelaySetPublishResult } from '#src/core/publish/publish-to-relay-set.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import {
  isNewerThanSynced,
  parseRelayListTags,
  queryRelayListOn,
  RELAY_LIST_KIND,
  type RelayListDiscovery,
  type RelayListEntry,
  relayListFromEvent,
  type RelayListQueryResult,
  relayListTags,
} from '#src/core/relay/relay-list.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { withRelayList } from '#src/accounts/settings/relay-list-in-config.ts';
import { isNewerReplaceable, pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import { selfStateFilters } from '#src/accounts/settings/live/self-state.ts';
import { joinCreatorInvites } from '#src/community/admin/invites/creator-invite-list.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from '#src/community/sync/list/list-access.ts';
import { queryEachRelay } from '#src/core/relay/query-each-relay.ts';
import { copySetup, type SetupAccess, type SetupCopy } from './copy-setup.ts';
import { openSetup, SETUP_UNREADABLE } from './open-setup.ts';

const MESSAGES = messageDescriptorMap({
  existingList: {
    id: 'useNip65RelaySetup.existingList',
    defaultMessage: 'Your account already has a NIP-65 relay list; review it instead of creating a new one',
  },
  absenceUnconfirmed: {
    id: 'useNip65RelaySetup.absenceUnconfirmed',
    defaultMessage:
      "Couldn't reach enough relays to confirm your account has no saved relay list yet; nothing was published",
  },
  noValidRelay: { id: 'useNip65RelaySetup.noValidRelay', defaultMessage: 'Add at least one valid relay' },
  keepWriteRelay: {
    id: 'useNip65RelaySetup.keepWriteRelay',
    defaultMessage: 'Keep at least one write relay for portable account state',
  },
  changedElsewhere: {
    id: 'useNip65RelaySetup.changedElsewhere',
    defaultMessage: 'Your NIP-65 relay list changed on another device; review it and retry',
  },
  wrongAccount: { id: 'useNip65RelaySetup.wrongAccount', defaultMessage: 'The signer returned a different account' },
  noRelayAccepted: {
    id: 'useNip65RelaySetup.noRelayAccepted',
    defaultMessage: 'No relay accepted your signed relay list',
  },
  relayMissed: {
    id: 'useNip65RelaySetup.relayMissed',
    defaultMessage: 'An existing account-state relay missed the new relay list; retry before switching',
  },
  newerWon: {
    id: 'useNip65RelaySetup.newerWon',
    defaultMessage:
      'A newer NIP-65 relay list won while this change was publishing; local relay settings were not switched',
  },
  winnerNotRetained: {
    id: 'useNip65RelaySetup.winnerNotRetained',
    defaultMessage:
      'Account-state relay {url} did not retain the new NIP-65 winner; local relay settings were not switched',
  },
  refreshFailed: {
    id: 'useNip65RelaySetup.refreshFailed',
    defaultMessage:
      'Could not refresh the current NIP-65 relay list after copying setup; retry without changing relays',
  },
  versionUnconfirmed: {
    id: 'useNip65RelaySetup.versionUnconfirmed',
    defaultMessage: 'Could not confirm the current NIP-65 relay-list version; retry without changing relays',
  },
  queuedForRetry: {
    id: 'useNip65RelaySetup.queuedForRetry',
    defaultMessage:
      'Could not confirm the new NIP-65 relay list on every account-state relay; it remains queued for retry',
  },
});

const COPYING = messageDescriptorMap({
  sourcesIncomplete: {
    id: 'usePublishPortableSetup.sourcesIncomplete',
    defaultMessage:
      'Not all current account-state relays completed the portable-state read; the NIP-65 relay set was not changed',
  },
  bootstrapIncomplete: {
    id: 'usePublishPortableSetup.bootstrapIncomplete',
    defaultMessage:
      'No bootstrap account-state relay completed the portable-state read; the NIP-65 relay set was not changed',
  },
  proposedIncomplete: {
    id: 'usePublishPortableSetup.proposedIncomplete',
    defaultMessage:
      'Every proposed account-state relay must complete a portable-state read before the NIP-65 relay set can be changed',
  },
  stillMissing: {
    id: 'usePublishPortableSetup.stillMissing',
    defaultMessage: 'The new relay set is still missing setup record kind {kind}; retry before changing NIP-65 relays',
  },
  targetUnreadable: {
    id: 'usePublishPortableSetup.targetUnreadable',
    defaultMessage: 'The new account-state relay {relay} could not be read back; the NIP-65 relay set was not changed',
  },
  targetNotRetained: {
    id: 'usePublishPortableSetup.targetNotRetained',
    defaultMessage:
      'The new account-state relay {relay} did not retain setup record kind {kind} as its NIP-01 winner; the relay set was not changed',
  },
  stateKeptChanging: {
    id: 'useNip65RelaySetup.stateKeptChanging',
    defaultMessage:
      'Portable account state kept changing during relay migration; retry after the other device finishes syncing',
  },
});

const UNREADABLE = messageDescriptorMap({
  communitiesAbsent: {
    id: 'usePublishPortableSetup.communityAbsent',
    defaultMessage:
      'A known community list was absent from the current relay read; the NIP-65 relay set was not changed',
  },
  invites: {
    id: 'usePublishPortableSetup.inviteDecryptFailedRelays',
    defaultMessage: 'Your creator invite records could not be decrypted; the NIP-65 relay set was not changed',
  },
  invitesAbsent: {
    id: 'usePublishPortableSetup.inviteAbsent',
    defaultMessage:
      'A known creator invite list was absent from the current relay read; the NIP-65 relay set was not changed',
  },
});

const TIMEOUT_MS = 8_000;
/**
 * Each copy shows whether the previous one has reached the relays, and whether another device has written something
 * meanwhile.
 */
const MAX_COPIES = 4;

type Settings = Pick<AppContextValue, 'getConfig' | 'updateConfig'>;

/** Thrown when the account already has a list. */
export class ExistingRelayListError extends Error {
  override readonly name = 'ExistingRelayListError';
  readonly discovery: RelayListDiscovery;
  constructor(discovery: RelayListDiscovery) {
    super(translate(MESSAGES.existingList));
    this.discovery = discovery;
  }
}

/** This device uses the relays in the list from now on, unless it knows a newer list. */
export const adoptRelayList = ({ updateConfig }: Settings, list: RelayListDiscovery): void =>
  updateConfig((config) => {
    const next = withRelayList(config, list);
    return next === config ? config : { ...next, useUserRelays: true };
  });

/** Looks for the account's list on these relays, the app's default ones, and those that store everyone's lists. */
export const findRelayListOn = (
  { pool, settings, user }: Pick<SetupAccess, 'pool' | 'settings' | 'user'>,
  relays: readonly string[],
): Promise<RelayListQueryResult> => {
  const places = [...relays, ...settings.getConfig().appRelays, ...PROFILE_LOOKUP_RELAYS];
  return queryRelayListOn(pool, user.pubkey, places, AbortSignal.timeout(TIMEOUT_MS));
};

/** Whether it is certain that an account has no list. All required relays and most of the others must have answered. */
export function confirmsAbsence(
  answered: readonly string[],
  required: readonly string[],
  others: readonly string[] = PROFILE_LOOKUP_RELAYS,
): boolean {
  const heard = new Set(normalizeRelayList(answered));
  const needed = normalizeRelayList(required);
  const rest = normalizeRelayList(others).filter((url) => !needed.includes(url));
  if (needed.length + rest.length === 0 || !needed.every((url) => heard.has(url))) return false;
  return rest.length === 0 || rest.filter((url) => heard.has(url)).length * 2 > rest.length;
}

/** Publishes the account's first list, or changes the existing one. Rejects with a message for the user. */
export async function publishRelayList(
  access: SetupAccess,
  entries: readonly RelayListEntry[],
): Promise<RelaySetPublishResult> {
  const { relays, settings, user } = access;
  const config = settings.getConfig();
  const tags = relayListTags(entries);
  const list = parseRelayListTags({ tags });
  const newWrite = list.filter(({ write }) => write).map(({ url }) => url);
  if (list.length === 0) throw new Error(translate(MESSAGES.noValidRelay));
  if (newWrite.length === 0) throw new Error(translate(MESSAGES.keepWriteRelay));

  const { pubkey: owner, updatedAt } = config.relayMetadata;
  const hasList = owner === user.pubkey;
  const published = publishedWriteRelays(config, user.pubkey);
  const oldWrite = withoutLost(published);
  // While a relay is lost, the account must be able to add another one.
  const reachable = newWrite.filter((url) => !published.includes(url) || oldWrite.includes(url));
  const required = reachable.length > 0 ? reachable : newWrite;
  if (hasList) {
    await moveSetup(access, oldWrite, required);
    await requireUnchanged(access, oldWrite, required);
  } else await requireAbsence(access, list);

  const event = await user.signer.signEvent({
    kind: RELAY_LIST_KIND,
    content: '',
    tags,
    created_at: Math.max(nowSeconds(), hasList ? updatedAt + 1 : 0),
  });
  if (event.pubkey !== user.pubkey) throw new Error(translate(MESSAGES.wrongAccount));
  const targets = normalizeRelayList([
    ...list.map(({ url }) => url),
    ...relays,
    ...config.appRelays,
    ...PROFILE_LOOKUP_RELAYS,
  ]);
  const result = await publishAndConfirm(access, event, targets, [...oldWrite, ...required]);
  const discovery = relayListFromEvent(event);
  if (discovery) adoptRelayList(settings, discovery);
  return result;
}

async function requireAbsence(access: SetupAccess, list: readonly RelayListEntry[]): Promise<void> {
  const urls = list.map(({ url }) => url);
  const { answered, discovery } = await findRelayListOn(access, [...urls, ...access.relays]);
  if (discovery) throw new ExistingRelayListError(discovery);
  if (!confirmsAbsence(answered, [...urls, ...access.settings.getConfig().appRelays])) {
    throw new Error(translate(MESSAGES.absenceUnconfirmed));
  }
}

/** Call it last, directly before the new list is signed. */
async function requireUnchanged(
  access: SetupAccess,
  oldWrite: readonly RelayUrl[],
  newWrite: readonly RelayUrl[],
): Promise<void> {
  const { answered, discovery } = await findRelayListOn(access, [...access.relays, ...newWrite]);
  if (answered.length === 0 || ![...oldWrite, ...newWrite].every((url) => answered.includes(url))) {
    throw new Error(translate(MESSAGES.refreshFailed));
  }
  // If all relays have lost the list, the account must still be able to publish a new one.
  if (!discovery) return;
  const { created_at, id } = discovery.event;
  const { eventId, updatedAt } = access.settings.getConfig().relayMetadata;
  if (eventId ? id === eventId : created_at === updatedAt) return;
  const isNewer = isNewerThanSynced(discovery.event, { updatedAt, ...(eventId && { eventId }) });
  throw new Error(translate(isNewer ? MESSAGES.changedElsewhere : MESSAGES.versionUnconfirmed));
}

/** The account must be able to leave a relay that is permanently gone. */
const withoutLost = (relays: readonly RelayUrl[]): RelayUrl[] => relays.filter((url) => !isRelayCoolingDown(url));

/** Copies the setup until a read confirms that the new relays have all of it. */
async function moveSetup(
  access: SetupAccess,
  oldWrite: readonly RelayUrl[],
  newWrite: readonly RelayUrl[],
): Promise<void> {
  const { keys, pool, settings, user } = access;
  const places = normalizeRelayList([...access.relays, ...settings.getConfig().appRelays]);
  const source = { ...access, relays: places };
  const first = await queryEachRelay(pool, [...places, ...newWrite], selfStateFilters(user.pubkey, keys));
  requireSources(first.answered, places, oldWrite);
  if (!newWrite.every((url) => first.answered.includes(url))) throw new Error(translate(COPYING.proposedIncomplete));
  await openSetup(source, first.events, { ...SETUP_UNREADABLE, ...UNREADABLE });
  await joinCreatorInvites(source);

  let before: SetupCopy | undefined;
  for (let copies = 0; copies < MAX_COPIES; copies++) {
    const copy = await copySetup(source, newWrite, [], newWrite);
    requireSources(copy.answered, places, oldWrite);
    const silent = newWrite.find((url) => !copy.answered.includes(url));
    if (silent) throw new Error(translate(COPYING.targetUnreadable, { relay: silent }));
    const [refused] = copy.refused;
    if (refused) throw new Error(translate(COPYING.stillMissing, { kind: String(refused.event.kind) }));
    if (copy.missing.length === 0 && copy.communities.lacking.length === 0) return;
    const lost = before && findLost(before, copy);
    if (lost) throw new Error(translate(COPYING.targetNotRetained, lost));
    before = copy;
  }
  throw new Error(translate(COPYING.stateKeptChanging));
}

function requireSources(
  answered: readonly RelayUrl[],
  places: readonly RelayUrl[],
  oldWrite: readonly RelayUrl[],
): void {
  const hasAnswered = (url: RelayUrl) => answered.includes(url);
  if (!oldWrite.every(hasAnswered)) throw new Error(translate(COPYING.sourcesIncomplete));
  if (!places.some(hasAnswered)) throw new Error(translate(COPYING.bootstrapIncomplete));
}

/** A record that a relay accepted in the previous copy, but doesn't have now. */
function findLost(before: SetupCopy, { communities, missing }: SetupCopy) {
  const sent = new Set(before.records.map(({ id }) => id));
  const lost = missing.find(({ event }) => sent.has(event.id));
  if (lost) return { relay: lost.relays[0]!, kind: String(lost.event.kind) };
  const [relay] = communities.lacking;
  const isSame = JSON.stringify(communities.fragments) === JSON.stringify(before.communities.fragments);
  return relay && isSame ? { relay, kind: String(COMMUNITY_LIST_FRAGMENT_KIND) } : undefined;
}

/** The other relays get the list later. */
async function publishAndConfirm(
  { pool, user }: SetupAccess,
  event: NostrEvent,
  targets: readonly RelayUrl[],
  required: readonly RelayUrl[],
): Promise<RelaySetPublishResult> {
  await enqueueOutbox(event, undefined, targets, { inheritPendingTargets: false });
  const result = await deliverEvent(pool, event, { relays: targets }, publishTimeoutFor(user.method));
  if (result.accepted.length === 0) throw new Error(translate(MESSAGES.noRelayAccepted));
  if (result.rejected.some((url) => required.includes(url))) throw new Error(translate(MESSAGES.relayMissed));

  const filter = { kinds: [RELAY_LIST_KIND], authors: [user.pubkey], limit: 1 };
  const { answered, events, eventsByRelay } = await queryEachRelay(pool, targets, [filter]);
  if (!required.every((url) => answered.includes(url))) throw new Error(translate(MESSAGES.queuedForRetry));
  const winner = pickNewestReplaceable(events, user.pubkey, RELAY_LIST_KIND);
  if (winner && isNewerReplaceable(winner, event)) throw new Error(translate(MESSAGES.newerWon));
  const url = required.find((relay) => !eventsByRelay.get(relay)?.some(({ id }) => id === event.id));
  if (url) throw new Error(translate(MESSAGES.winnerNotRetained, { url }));
  return result;
}

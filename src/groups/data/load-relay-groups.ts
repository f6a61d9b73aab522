import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { tagValues } from '#src/core/nostr/tags.ts';
import { PUT_USER_KIND } from '../model/group-kinds.ts';
import { groupIdOf, groupMetadataFilters, MAX_GROUPS, mergeRelayGroups } from '../model/relay-group.ts';
import { withoutWronglyDated } from './dated-ahead.ts';
import { askGroupRelay, keepOnly, READ_TIMEOUT_MS, readStored, type RelayReader } from './read-from-relay.ts';

interface GroupsQuestion {
  readonly relayKey: Pubkey | undefined;
  /** The account's own groups on the relay. */
  readonly listedIds: readonly string[];
}

/** The metadata events of a relay's groups, and the parameters of the request. */
export interface GroupsAnswer extends GroupsQuestion {
  readonly events: readonly Rumor[];
}

export interface GroupsReading extends RelayReader, GroupsQuestion {
  readonly me: Pubkey | undefined;
  readonly signal: AbortSignal;
}

/** Rejects when the relay doesn't answer. */
export async function loadRelayGroups(reading: GroupsReading): Promise<GroupsAnswer> {
  const { listedIds, me, relayKey } = reading;
  const [{ events: shown, mayLackSome }, invitedIds] = await Promise.all([
    ask(reading, [{ limit: MAX_GROUPS }, ...(listedIds.length > 0 ? [{ '#d': listedIds }] : [])]),
    me ? groupsOf(reading, me) : [],
  ]);
  const shownIds = new Set(shown.map(groupIdOf));
  const unseenIds = invitedIds.filter((id) => !shownIds.has(id));
  const unseen = unseenIds.length > 0 ? await ask(reading, [{ '#d': unseenIds }]).catch(() => undefined) : undefined;

  const local = await readStored(reading, groupMetadataFilters(relayKey, listedIds));
  const answer = [...shown, ...(unseen?.events ?? [])];
  const isWhole = shown.length < MAX_GROUPS && !mayLackSome;
  const events = mergeRelayGroups(withoutWronglyDated(local, answer), answer, isWhole);
  await keepOnly(reading, local, events);
  return { events, listedIds, relayKey };
}

async function ask(
  { listedIds, nostr, relay, relayKey, signal }: GroupsReading,
  filters: readonly NostrFilter[],
): Promise<{ readonly events: readonly Rumor[]; readonly mayLackSome: boolean }> {
  const all = { kinds: [GROUP_METADATA_KIND], ...(relayKey && { authors: [relayKey] }) };
  const request = filters.map((filter) => ({ ...all, ...filter }));
  const { events, mayLackSome } = await askGroupRelay(nostr.relay(relay), request, signal);
  // Some relays ignore the limit, and each group is rendered as a row.
  const shown = events.filter((event, at) => at < MAX_GROUPS || listedIds.includes(groupIdOf(event) ?? ''));
  return { events: shown, mayLackSome };
}

/** The groups to which someone has added the account. The relay may have more of them than it returns in a list. */
async function groupsOf({ nostr, relay, signal }: GroupsReading, me: Pubkey): Promise<string[]> {
  const filter = { kinds: [PUT_USER_KIND], '#p': [me], limit: MAX_GROUPS };
  const additions = await nostr
    .relay(relay)
    .query([filter], { signal, timeoutMs: READ_TIMEOUT_MS })
    .catch(() => []);
  return [...new Set(additions.flatMap(({ tags }) => tagValues(tags, 'h')))];
}

// Selects the editions that are carried over when a community gets a new root. The old address is no longer read, so
// they must cover later changes too: an author may lose the right to an edition, and a banned member may be readmitted.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readChannel, readEveryone } from '../editions/edition-contents.ts';
import { type EditionLink, groupByHash, linkOf, oldestFirst } from '../editions/edition-link.ts';
import { entityIdsOf } from '../editions/entity-ids-of.ts';
import { EDITION } from '../kinds.ts';
import type { ControlEdition, ControlState, Hex64 } from '../types.ts';
import { hiddenGrants } from './hidden-grants.ts';
import { readTargets } from './kinds/judge-ban-lists.ts';

/** Without these, members couldn't find their way around the community. */
const FOUNDATIONS: ReadonlySet<string> = new Set([EDITION.metadata, EDITION.channel, EDITION.category]);
const ROSTER: ReadonlySet<string> = new Set([EDITION.legacyRole, EDITION.role, EDITION.grant]);

/** The newest edition of each entity, followed by those that may have to replace some of them. */
export function editionsToCarry(
  state: ControlState,
  known: readonly ControlEdition[],
  communityId: Uint8Array,
): ControlEdition[] {
  const { banBasis = [], banned, headEditions, ownerHex } = state;
  const byHash = groupByHash(known.map(linkOf));
  const before = ({ prev }: EditionLink) => byHash.get(prev ?? '') ?? [];
  const heads = [...headEditions.values()].map(linkOf);
  const headsOf = (kinds: ReadonlySet<string>) => heads.filter(({ edition }) => kinds.has(edition.vsk));
  const pardoned = new Set(banBasis.flatMap((list) => readTargets(list) ?? []).filter((member) => !banned.has(member)));

  const carried = [
    ...heads,
    // A change of a channel's category is judged by the edition that it replaced.
    ...headsOf(new Set([EDITION.channelSync])).flatMap(before),
    // The owner can't lose the right to an edition.
    ...headsOf(FOUNDATIONS).flatMap((head) =>
      isSecret(head) ? [] : (lastBy((author) => author === ownerHex, head, before) ?? []),
    ),
    ...banBasis.map(linkOf),
    // A list from when these members were banned is judged by the roles without their changes.
    ...headsOf(ROSTER).flatMap((head) => lastBy((author) => !pardoned.has(author), head, before) ?? []),
    ...firstOfEveryone(known, entityIdsOf(communityId).everyone, ownerHex),
    // Without ranked roles, the heads include the grants of banned members. Under the new root the highest version
    // counts, so any other grant could replace them.
    ...(state.rankedRoster ? hiddenGrants(state, known, communityId).map(linkOf) : []),
  ];
  return [...new Map(carried.map(({ edition, id }) => [id, edition])).values()];
}

/** Newcomers shouldn't learn a private channel's name from when it was public. */
const isSecret = ({ edition }: EditionLink): boolean =>
  edition.vsk === EDITION.channel && readChannel(edition)?.metadata.private === true;

/** The last edition of an entity by one of these authors. */
function lastBy(
  isOne: (author: Pubkey) => boolean,
  head: EditionLink,
  before: (link: EditionLink) => readonly EditionLink[],
): EditionLink | undefined {
  let link: EditionLink | undefined = head;
  while (link && !isOne(link.author)) {
    const parents = before(link);
    link = parents.find(({ author }) => isOne(author)) ?? parents[0];
  }
  return link;
}

/** The first edition of the everyone role lists the channels that keep the old rules. Later ones may omit them. */
const firstOfEveryone = (known: readonly ControlEdition[], everyone: Hex64, owner: Pubkey): EditionLink[] =>
  known
    .map(linkOf)
    .filter(
      ({ author, edition, entity, prev }) => entity === everyone && author === owner && !prev && readEveryone(edition),
    )
    .toSorted(oldestFirst)
    .slice(0, 1);

// What moves along when a community gets a new root. Nobody looks at the old place again, so it has to be enough for what
// can still happen: somebody may lose the right to what they have written, and somebody may be let in again.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readChannel, readEveryone } from '../editions/edition-contents.ts';
import { type EditionLink, groupByHash, linkOf, oldestFirst } from '../editions/edition-link.ts';
import { entityIdsOf } from '../editions/entity-ids-of.ts';
import { EDITION } from '../kinds.ts';
import type { ControlEdition, ControlState, Hex64 } from '../types.ts';
import { hiddenGrants } from './hidden-grants.ts';

/** Without these nobody would find their way any more. */
const FOUNDATIONS: ReadonlySet<string> = new Set([EDITION.metadata, EDITION.channel, EDITION.category]);

/** The newest edition of each entity first, and then what may have to stand in for some of them. */
export function editionsToCarry(
  state: ControlState,
  known: readonly ControlEdition[],
  communityId: Uint8Array,
): ControlEdition[] {
  const { headEditions, ownerHex } = state;
  const byHash = groupByHash(known.map(linkOf));
  const before = ({ prev }: EditionLink) => byHash.get(prev ?? '') ?? [];
  const heads = [...headEditions.values()].map(linkOf);
  const headsOf = (kinds: ReadonlySet<string>) => heads.filter(({ edition }) => kinds.has(edition.vsk));

  const carried = [
    ...heads,
    // A change of a channel's category is judged by what it replaced.
    ...headsOf(new Set([EDITION.channelSync])).flatMap(before),
    ...headsOf(FOUNDATIONS).flatMap((head) => (isSecret(head) ? [] : (lastBy(ownerHex, head, before) ?? []))),
    ...firstOfEveryone(known, entityIdsOf(communityId).everyone, ownerHex),
    ...hiddenGrants(state, known, communityId).map(linkOf),
  ];
  return [...new Map(carried.map(({ edition, id }) => [id, edition])).values()];
}

/** Newcomers need not learn what a private channel was called when it was none. */
const isSecret = ({ edition }: EditionLink): boolean =>
  edition.vsk === EDITION.channel && readChannel(edition)?.metadata.private === true;

/** What the owner has written last of an entity: nobody can take the right to that away. */
function lastBy(
  owner: Pubkey,
  head: EditionLink,
  before: (link: EditionLink) => readonly EditionLink[],
): EditionLink | undefined {
  let link: EditionLink | undefined = head;
  while (link && link.author !== owner) {
    const parents = before(link);
    link = parents.find(({ author }) => author === owner) ?? parents[0];
  }
  return link;
}

/** It names the channels that keep the old rules, and those that follow need not. */
const firstOfEveryone = (known: readonly ControlEdition[], everyone: Hex64, owner: Pubkey): EditionLink[] =>
  known
    .map(linkOf)
    .filter(
      ({ author, edition, entity, prev }) => entity === everyone && author === owner && !prev && readEveryone(edition),
    )
    .toSorted(oldestFirst)
    .slice(0, 1);

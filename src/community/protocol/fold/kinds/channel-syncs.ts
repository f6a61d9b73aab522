/*
 * Settles one edition per sync entity and puts the resulting channel-to-category map into a copy
 * of the roster. Hints fill in for entities that the editions couldn't settle. It reads bans,
 * roster and tenure from the pass state, so those must be folded before it.
 */
import { ownEntityOf, readChannelSync } from '../../editions/edition-contents.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import type { EditionLink } from '../../editions/edition-link.ts';
import { EDITION } from '../../kinds.ts';
import { mayWriteChannelSync } from '../../roster/may-write-overwrite.ts';
import { isTenureServed, tenureBitsFor } from '../../roster/tenure.ts';
import type { ControlState, Hex64 } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';
import { headWithRebase } from '../head-with-rebase.ts';

/** Determines which channels use their category's overwrites instead of their own. */
export function foldChannelSyncs(pass: FoldPass): Partial<ControlState> {
  const { floors, groups, hints, ids, owner } = pass.source;
  const { banned, rankedRoster, roster, tenure } = pass.state;
  if (!rankedRoster) return {};
  const syncs = new Map<Hex64, Hex64>();
  const handled = new Set<Hex64>();
  for (const [entity, editions] of editionsOf(groups, EDITION.channelSync)) {
    const links = editions.filter((link) => ownEntityOf(link, ids) === entity);
    if (links.length === 0) continue;
    const byHash = new Map(links.map((link) => [link.hash, link]));
    const mayWrite = ({ author, edition, hash, prev }: EditionLink): boolean => {
      if (author !== owner && banned.has(author) && !isTenureServed(tenure, author, hash)) return false;
      const previous = prev === undefined ? undefined : byHash.get(prev);
      // Without the predecessor, the category that the channel would leave is unknown, so the
      // right to take it from there can't be checked.
      if (prev !== undefined && !previous) return false;
      const sync = readChannelSync(edition);
      // Moving a channel from category A to B puts the channel, B and A up for the check. A first
      // sync has no A, and the undefined entry is filtered out below.
      const scopes = [sync?.channel, sync?.category, previous && readChannelSync(previous.edition)?.category];
      return mayWriteChannelSync(
        roster,
        owner,
        author,
        scopes.filter((scope) => scope !== undefined),
        (position) => tenureBitsFor(tenure, author, hash, position),
      );
    };
    const head = links.some(mayWrite) ? headWithRebase(pass, EDITION.channelSync, entity, links, mayWrite) : undefined;
    // Skipped before the entity counts as handled, so that a hint can still supply the sync.
    if (head === 'withheld') continue;
    handled.add(entity);
    const sync = head && readChannelSync(head.edition);
    // A head without a category adds nothing, yet its entity is handled, so an old hint can't
    // bring the sync back.
    if (sync?.category) syncs.set(sync.channel, sync.category);
  }
  for (const [channel, category] of Object.entries(hints.syncs ?? {})) {
    const entity = ids.sync(channel);
    if (floors.has(entity) && !handled.has(entity)) syncs.set(channel, category);
  }
  return { roster: { ...roster, syncs } };
}

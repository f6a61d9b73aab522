// Heads are stored by entity id, regardless of the kind. Channels and categories can choose any id, so one that uses
// the id of another entity is ignored.
import { bytesToHex } from '@noble/hashes/utils.js';
import { ownEntityOf } from '../editions/edition-contents.ts';
import { editionsOf } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import { EDITION } from '../kinds.ts';
import type { Hex64 } from '../types.ts';
import type { FoldPass } from './fold-pass.ts';

/** Whether the id is used by an entity of another kind. */
export function isClaimed(pass: FoldPass, entity: Hex64, kind: string): boolean {
  const { ids } = pass.source;
  if ([ids.community, ids.everyone, ids.banList].includes(entity)) return true;
  for (const [other, entities] of pass.working) {
    const links = other === kind ? undefined : entities.get(entity);
    if (links?.some((link) => pass.isPermitted(link) && belongsThere(pass, link))) return true;
  }
  return false;
}

/** Otherwise, any member who may create invites could hide a channel by publishing a link list under its id. */
function belongsThere({ source }: FoldPass, link: EditionLink): boolean {
  const { edition, entity } = link;
  if (edition.vsk === EDITION.pins) return pinsEntities(source).has(entity);
  if (edition.vsk === EDITION.channel || edition.vsk === EDITION.category) return true;
  return ownEntityOf(link, source.ids) === entity;
}

/** The entity ids for the pins of all known channels. A private channel may be known only by its key. */
export function pinsEntities({ groups, hints, ids }: FoldPass['source']): ReadonlySet<Hex64> {
  const hinted = hints.channels?.map(({ channelIdHex }) => channelIdHex) ?? [];
  const held = hints.heldChannels?.map(({ id }) => bytesToHex(id)) ?? [];
  return new Set([...editionsOf(groups, EDITION.channel).keys(), ...hinted, ...held].map(ids.pins));
}

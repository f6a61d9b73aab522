// Heads are kept by entity, whatever its kind. A channel or a category may have any id, and so one that uses the id of
// something else doesn't count.
import { bytesToHex } from '@noble/hashes/utils.js';
import { ownEntityOf } from '../editions/edition-contents.ts';
import { editionsOf } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import { EDITION } from '../kinds.ts';
import type { Hex64 } from '../types.ts';
import type { FoldPass } from './fold-pass.ts';

/** Whether the id is taken by an entity of another kind than this one. */
export function isClaimed(pass: FoldPass, entity: Hex64, kind: string): boolean {
  const { ids } = pass.source;
  if ([ids.community, ids.everyone, ids.banList].includes(entity)) return true;
  for (const [other, entities] of pass.working) {
    const links = other === kind ? undefined : entities.get(entity);
    if (links?.some((link) => pass.isPermitted(link) && belongsThere(pass, link))) return true;
  }
  return false;
}

/** Otherwise every member who may make invites could hide a channel by writing a list of them under its id. */
function belongsThere({ source }: FoldPass, link: EditionLink): boolean {
  const { edition, entity } = link;
  if (edition.vsk === EDITION.pins) return pinsEntities(source).has(entity);
  if (edition.vsk === EDITION.channel || edition.vsk === EDITION.category) return true;
  return ownEntityOf(link, source.ids) === entity;
}

/** The ids under which the pins of the known channels stand; a private one can be known by its key alone. */
export function pinsEntities({ groups, hints, ids }: FoldPass['source']): ReadonlySet<Hex64> {
  const hinted = hints.channels?.map(({ channelIdHex }) => channelIdHex) ?? [];
  const held = hints.heldChannels?.map(({ id }) => bytesToHex(id)) ?? [];
  return new Set([...editionsOf(groups, EDITION.channel).keys(), ...hinted, ...held].map(ids.pins));
}

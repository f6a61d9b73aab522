import type { Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import { type EditionLink } from '../../editions/edition-link.ts';
import { perEdition } from '../../editions/per-object.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import { parseHexId } from '../../roster/content-values.ts';
import type { ControlState, Hex64 } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';

/** The live links of one creator; `undefined` if the content isn't a list. */
const readLinks = perEdition(({ content }): readonly string[] | undefined => {
  try {
    const links: unknown = JSON.parse(content);
    return Array.isArray(links) ? links.filter((link) => parseHexId(link)) : undefined;
  } catch {
    return undefined; // an author of invalid JSON has no links
  }
});

/** Each creator maintains the list of their own invite links. No one else can change it. */
export function foldInviteLinks(pass: FoldPass): Partial<ControlState> {
  const { ids } = pass.source;
  const isOwnList = (link: EditionLink) =>
    pass.hasRight(link, PERMISSIONS.CREATE_INVITE) && ids.inviteLinks(link.author) === link.entity;
  const registriesByCreator = new Map<Pubkey, readonly string[]>();
  const liveInviteLinks = new Set<Hex64>();
  for (const entity of editionsOf(pass.working, EDITION.inviteLinks).keys()) {
    const head = pass.headOf(EDITION.inviteLinks, entity, isOwnList, ({ edition }) => readLinks(edition) !== undefined);
    if (!head) continue;
    const links = readLinks(head.edition) ?? [];
    registriesByCreator.set(head.author, links);
    for (const link of links) liveInviteLinks.add(link.toLowerCase());
  }
  return { registriesByCreator, liveInviteLinks };
}

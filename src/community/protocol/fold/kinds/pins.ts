import type { Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import type { ControlState, Hex64 } from '../../types.ts';
import { pinsEntities } from '../claimed-ids.ts';
import type { FoldPass } from '../fold-pass.ts';

/** The pinned messages of each channel, as listed by the member who changed them last. */
export function foldPins(pass: FoldPass): Partial<ControlState> {
  const mayPin = pass.writtenWith(PERMISSIONS.PIN_MESSAGES);
  const pinLists = new Map<Hex64, { readonly content: string; readonly author: Pubkey }>();
  const entities = pinsEntities(pass.source);
  for (const entity of editionsOf(pass.working, EDITION.pins).keys()) {
    // Under any other id, a list of pins could replace another entity.
    const head = entities.has(entity) ? pass.headOf(EDITION.pins, entity, mayPin) : undefined;
    if (head) pinLists.set(entity, { content: head.edition.content, author: head.author });
  }
  return { pinLists };
}

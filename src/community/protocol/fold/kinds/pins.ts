import type { Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import type { ControlState, Hex64 } from '../../types.ts';
import { pinsEntities } from '../claimed-ids.ts';
import type { FoldPass } from '../fold-pass.ts';

/** The pinned messages of each channel, in the words of whoever pinned last. */
export function foldPins(pass: FoldPass): Partial<ControlState> {
  const mayPin = pass.writtenWith(PERMISSIONS.PIN_MESSAGES);
  const pinLists = new Map<Hex64, { readonly content: string; readonly author: Pubkey }>();
  const entities = pinsEntities(pass.source);
  for (const entity of editionsOf(pass.working, EDITION.pins).keys()) {
    // Under another id, a list of pins would take the place of what belongs there.
    const head = entities.has(entity) ? pass.headOf(EDITION.pins, entity, mayPin) : undefined;
    if (head) pinLists.set(entity, { content: head.edition.content, author: head.author });
  }
  return { pinLists };
}

import { isNewerReplaceable } from '../own/editions.ts';
import type { ListReading } from '../own/read-list.ts';
import { changeLocalBlocks } from './local-blocks.ts';
import { loadMuteListCopy, saveMuteListCopy } from './mute-list-copy.ts';

/**
 * Older versions could store an edition that is too large for the relays. What only that edition contains continues to
 * apply on this device. `published`: the users blocked in the newest edition on the relays.
 */
export async function keepRefusedEdition(
  pubkey: string,
  { newest, refused }: Pick<ListReading, 'newest' | 'refused'>,
  published: readonly string[],
): Promise<void> {
  const { pubkeys, version } = await loadMuteListCopy(pubkey);
  if (!refused || version?.id !== refused.id) return;
  const blocked = pubkeys.filter((person) => !published.includes(person));
  // Whom only a later edition contains was blocked on another device since.
  const isLatest = isNewerReplaceable(refused, newest);
  const unblocked = isLatest ? published.filter((person) => !pubkeys.includes(person)) : [];
  await changeLocalBlocks(pubkey, (blocks) => ({
    ...Object.fromEntries(blocked.map((person) => [person, { isBlocked: true, isOnlyHere: true }])),
    ...Object.fromEntries(unblocked.map((person) => [person, { isBlocked: false }])),
    ...blocks,
  }));
  await saveMuteListCopy(pubkey, published, newest);
}

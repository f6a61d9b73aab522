import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { quoteSearchWords } from '#src/core/store/search-language.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { DM17_MESSAGE_KINDS } from '../protocol/kinds.ts';
import type { Dm17RumorRow } from '../types.ts';
import { deletedRumorIds, dm17Store, liveRows } from './dm-store.ts';

interface SearchOptions extends QueryOptions {
  /** The maximal number of matches read from the store, before filtering. */
  readonly scan?: number;
  readonly limit?: number;
  /** All conversations if undefined. */
  readonly allowedConversationKeys?: ReadonlySet<string>;
}

/** The newest messages that contain every word of the text. Deleted and replaced texts aren't found. */
export async function searchDm17Messages(
  pubkey: Pubkey,
  text: string,
  { scan = 2_000, limit = 200, allowedConversationKeys, signal }: SearchOptions = {},
): Promise<Dm17RumorRow[]> {
  const search = quoteSearchWords(text);
  if (!search) return [];
  const found = await dm17Store(pubkey).query([{ kinds: DM17_MESSAGE_KINDS, search, limit: scan }], { signal });
  const rows = liveRows(found, pubkey).filter(({ peers }) => allowedConversationKeys?.has(joinPeerKey(peers)) ?? true);
  const newest = rows.slice(0, limit);
  const deleted = await deletedRumorIds(pubkey, newest, { signal });
  return newest.filter(({ rumorId }) => !deleted.has(rumorId));
}

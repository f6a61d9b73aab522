// Converts unsent messages to channel rows.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import type { ChannelOutboxEntry } from './types.ts';

/** Used in rows until the message is signed. */
const placeholderSeal = (author: Pubkey, createdAt: number): NostrEvent => ({
  kind: ENCRYPTED_SEAL_KIND,
  pubkey: author,
  created_at: createdAt,
  id: '',
  sig: '',
  content: '',
  tags: [],
});

export const outboxEntryToRow = (entry: ChannelOutboxEntry): OpenedRumorRow => ({
  rumorId: entry.rumorId,
  author: entry.viewer,
  kind: entry.kind,
  content: entry.content,
  tags: entry.tags,
  ms: entry.ms,
  createdAt: entry.createdAt,
  channelIdHex: entry.channelIdHex,
  epoch: /^\d+$/.test(entry.epoch) ? BigInt(entry.epoch) : 0n,
  wrapId: '' as EventId,
  streamPk: '' as Pubkey,
  sealKind: ENCRYPTED_SEAL_KIND,
  seal: placeholderSeal(entry.viewer, entry.createdAt),
});

/** Rows from the store have no `wrapId`. */
export const isUnsentRow = ({ wrapId }: PlainRumor & { readonly wrapId?: string }): boolean => wrapId === '';

export const stripMsTag = (tags: readonly string[][]): string[][] => tags.filter(([name]) => name !== 'ms');

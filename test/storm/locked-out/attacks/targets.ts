// What attacks have in common.
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import type { Attacker } from '../attacker.ts';

/** Returns the events to publish. Texts contain `MARK`. */
export type Attack = (attacker: Attacker) => Promise<readonly NostrEvent[]>;

/** Shows on screens whose text it is. */
export const MARK = 'Evil';

const HOUR_MS = 3_600_000;
export const hoursAgo = (hours: number): number => Math.floor(Date.now() - hours * HOUR_MS);

export const times = (count: number, make: (index: number) => Promise<NostrEvent>): Promise<NostrEvent[]> =>
  Promise.all(Array.from({ length: count }, (_, index) => make(index)));

/** The newest messages by others, which are on the members' screens. */
export const latest = ({ chat, self }: Attacker, count = 6): readonly OpenedRumorRow[] =>
  chat.filter(({ author, kind }) => kind === CHAT_MESSAGE_KIND && author !== self.pubkey).slice(-count);

export const own = ({ chat, self }: Attacker): readonly OpenedRumorRow[] =>
  chat.filter(({ author, kind }) => kind === CHAT_MESSAGE_KIND && author === self.pubkey);

export const inTurn = <Item>(items: readonly Item[], index: number): Item => items[index % items.length]!;

export const asMessage = ({ author, content, createdAt, kind, rumorId, tags }: OpenedRumorRow): TimelineMessage => ({
  id: rumorId,
  pubkey: author,
  created_at: createdAt,
  kind,
  tags,
  content,
});

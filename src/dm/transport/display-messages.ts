import { shareRowsById } from '#src/chat/timeline/fold/share-rows.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { LEGACY_MESSAGE_KIND } from '../legacy/legacy-messages.ts';
import type { Nip04Row } from '../legacy/types.ts';
import { dm17RumorOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';

/** Converts rows to messages for the timeline. Each message keeps its identity while its content is unchanged. */
export class DisplayMessages<Row> {
  readonly #toMessage: (row: Row) => TimelineMessage;
  #last: readonly TimelineMessage[] = [];

  constructor(toMessage: (row: Row) => TimelineMessage) {
    this.#toMessage = toMessage;
  }

  of(rows: readonly Row[]): readonly TimelineMessage[] {
    this.#last = shareRowsById(this.#last, rows.map(this.#toMessage)) as readonly TimelineMessage[];
    return this.#last;
  }
}

export const dm17Message = (row: Dm17RumorRow): TimelineMessage => dm17RumorOf(row);

export const nip04Message = ({ content, created_at, id, pubkey, renderKey }: Nip04Row): TimelineMessage => ({
  id,
  pubkey,
  created_at,
  kind: LEGACY_MESSAGE_KIND,
  tags: [],
  content,
  ...(renderKey && { renderKey }),
});

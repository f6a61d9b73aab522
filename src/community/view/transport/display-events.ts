import type { ChatRow } from '#src/community/sync/rows/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

/** Converts a row to the format of timelines. */
export const openedRumorToEvent = ({ author, content, kind, ms, rumorId, tags }: PlainRumor): TimelineMessage => ({
  id: rumorId,
  pubkey: author,
  created_at: Math.floor(ms / 1000),
  kind,
  tags,
  content,
});

interface KnownEvent {
  readonly row: ChatRow;
  readonly event: TimelineMessage;
}

/** Like `openedRumorToEvent`, but returns the same object for a message while its content is unchanged. */
export class DisplayEvents {
  #known: ReadonlyMap<string, KnownEvent> = new Map();

  of(rows: readonly ChatRow[]): TimelineMessage[] {
    const shown = rows.map((row): KnownEvent => {
      const known = this.#known.get(row.rumorId);
      return { row, event: known && saysTheSame(known.row, row) ? known.event : openedRumorToEvent(row) };
    });
    this.#known = new Map(shown.map((known) => [known.event.id, known]));
    return shown.map(({ event }) => event);
  }
}

const saysTheSame = (a: ChatRow, b: ChatRow): boolean =>
  a === b || (a.kind === b.kind && a.ms === b.ms && a.editedMs === b.editedMs && a.content === b.content);

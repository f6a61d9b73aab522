// Migrations of the key-value entries in the device's database. These have a schema version of their own.
import type { KvStore } from '#src/core/contracts/store.ts';
import {
  CHANNEL_SEALS_PREFIX,
  FORMER_CONTROL_READS,
  FORMER_GUESTBOOK_MARKS_PREFIX,
  FORMER_JUNK_WRAPS,
  FORMER_SEEN_WRAPS,
  foldedKey,
  guestbookMarksPrefix,
  JUNK_WRAPS_PREFIX,
  QUARANTINE_PREFIX,
  scopeCursorName,
  SEEN_WRAPS_PREFIX,
  CONTROL_MARKS_PREFIX,
} from '#src/core/names/kv-prefixes.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { PLAIN_SEAL_KIND } from '#src/community/protocol/kinds.ts';

export interface LocalMigration {
  /** The schema version after this migration. */
  readonly to: number;
  readonly label: MessageDescriptor;
  needed(kv: KvStore): Promise<boolean>;
  run(kv: KvStore): Promise<void>;
}

const LABELS = messageDescriptorMap({
  guestbookAddresses: { id: 'localMigrations.guestbookAddresses', defaultMessage: 'guestbook addresses' },
  controlSnapshots: { id: 'localMigrations.controlSnapshots', defaultMessage: 'control snapshots' },
  sweepMemos: { id: 'localMigrations.sweepMemos', defaultMessage: 'plane sweep memos' },
  guestbookReadState: { id: 'localMigrations.guestbookReadState', defaultMessage: 'guestbook read state' },
  chatSeals: { id: 'localMigrations.chatSeals', defaultMessage: 'chat seals' },
  foldedMessages: { id: 'localMigrations.foldedMessages', defaultMessage: 'folded messages' },
});

const PAGE_SIZE = 500;
const GUESTBOOK_CURSORS = foldedKey(scopeCursorName('guestbook:'));
const SWEEP_MEMOS = [
  SEEN_WRAPS_PREFIX,
  JUNK_WRAPS_PREFIX,
  foldedKey(FORMER_SEEN_WRAPS),
  foldedKey(FORMER_JUNK_WRAPS),
  foldedKey(FORMER_CONTROL_READS),
  GUESTBOOK_CURSORS,
];

export const LOCAL_MIGRATIONS: readonly LocalMigration[] = [
  {
    to: 4,
    label: LABELS.guestbookAddresses,
    needed: (kv) => holds(kv, FORMER_GUESTBOOK_MARKS_PREFIX),
    run: (kv) =>
      splitLists(kv, FORMER_GUESTBOOK_MARKS_PREFIX, true, ([communityId, streamPk], rumorId) =>
        communityId && streamPk ? `${guestbookMarksPrefix(communityId)}${rumorId}:${streamPk}` : undefined,
      ),
  },
  {
    to: 5,
    label: LABELS.controlSnapshots,
    needed: async (kv) => (await kv.list({ prefix: CONTROL_MARKS_PREFIX })).some(isFormerSnapshot),
    run: (kv) =>
      splitLists(kv, CONTROL_MARKS_PREFIX, false, (parts, rumorId) =>
        [CONTROL_MARKS_PREFIX + parts[0], parts[1], rumorId].join(':'),
      ),
  },
  { to: 6, label: LABELS.sweepMemos, needed: (kv) => holds(kv, ...SWEEP_MEMOS), run: (kv) => drop(kv, SWEEP_MEMOS) },
  {
    to: 7,
    label: LABELS.guestbookReadState,
    needed: (kv) => holds(kv, GUESTBOOK_CURSORS),
    run: (kv) => drop(kv, [GUESTBOOK_CURSORS]),
  },
  { to: 8, label: LABELS.chatSeals, needed: (kv) => holds(kv, CHANNEL_SEALS_PREFIX), run: dropEncryptedSeals },
  {
    // The old spam filter had caught ordinary conversations.
    to: 9,
    label: LABELS.foldedMessages,
    needed: (kv) => holds(kv, QUARANTINE_PREFIX),
    run: (kv) => drop(kv, [QUARANTINE_PREFIX]),
  },
];

const partsOf = (key: string, prefix: string): string[] => key.slice(prefix.length).split(':');
const isFormerSnapshot = ({ key, value }: { readonly key: string; readonly value: unknown }): boolean =>
  partsOf(key, CONTROL_MARKS_PREFIX).length === 2 && Array.isArray(value);

async function holds(kv: KvStore, ...prefixes: readonly string[]): Promise<boolean> {
  const found = await Promise.all(prefixes.map((prefix) => kv.list({ prefix }, { limit: 1 })));
  return found.some(({ length }) => length > 0);
}

/** Replaces each list of rumor ids by one entry for each id. */
async function splitLists(
  kv: KvStore,
  prefix: string,
  dropsOthers: boolean,
  markOf: (parts: readonly string[], rumorId: string) => string | undefined,
): Promise<void> {
  for (const { key, value } of await kv.list({ prefix })) {
    const parts = partsOf(key, prefix);
    const isList = parts.length === 2 && Array.isArray(value);
    if (!isList && !dropsOthers) continue;
    for (const rumorId of isList ? value : []) {
      const mark = typeof rumorId === 'string' ? markOf(parts, rumorId) : undefined;
      if (mark) await kv.set(mark, 1);
    }
    await kv.delete(key);
  }
}

async function drop(kv: KvStore, prefixes: readonly string[]): Promise<void> {
  for (const prefix of prefixes) for (const { key } of await kv.list({ prefix })) await kv.delete(key);
}

/**
 * Only seals that are readable without a key are kept on the device. There can be very many, so they are read in pages.
 */
async function dropEncryptedSeals(kv: KvStore): Promise<void> {
  let start = CHANNEL_SEALS_PREFIX;
  while (true) {
    const page = await kv.list({ prefix: CHANNEL_SEALS_PREFIX, start }, { limit: PAGE_SIZE });
    for (const { key, value } of page) {
      if ((value as { kind?: unknown } | null)?.kind !== PLAIN_SEAL_KIND) await kv.delete(key);
    }
    const last = page.at(-1);
    if (!last || page.length < PAGE_SIZE) return;
    start = `${last.key}\0`;
  }
}

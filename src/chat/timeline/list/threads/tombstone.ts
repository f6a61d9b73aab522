// A placeholder for the root message of a thread when it isn't loaded.
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** Can't equal a real public key. */
const TOMBSTONE_PUBKEY = '\0tombstone';

export const tombstoneRoot = (id: string): TimelineMessage => ({
  id,
  pubkey: TOMBSTONE_PUBKEY,
  created_at: 0,
  kind: 9,
  tags: [],
  content: '',
  sig: '',
});

export const isTombstoneRow = ({ pubkey }: Pick<TimelineMessage, 'pubkey'>): boolean => pubkey === TOMBSTONE_PUBKEY;

import { PLAIN_SEAL_KIND } from '../kinds.ts';
import type { PlainRumor, StreamRumor } from '../types.ts';

/** Converts one's own edition to the form in which it will come back from the relays. */
export const openedOf = ({ content, created_at, id, kind, pubkey, tags }: StreamRumor): PlainRumor => ({
  rumorId: id,
  author: pubkey,
  kind,
  content,
  tags,
  ms: created_at * 1000,
  createdAt: created_at,
  sealKind: PLAIN_SEAL_KIND,
});

import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import type { CommunityChannel, PlainRumor } from '#src/community/protocol/types.ts';
import { findProvenAnchors } from './anchor-proof.ts';
import { type DialogEntry, parseDialogEntry } from './dialog-entries.ts';
import type { ReadDialogEntry } from './fold-dialogs.ts';

export interface ReadDialogs {
  readonly entries: readonly ReadDialogEntry[];
  /** The ids of those entries whose anchor is what its author has said. */
  readonly provenAnchors: ReadonlySet<EventId>;
}

/** A community can have thousands of them. Each is read once, and the page goes on meanwhile. */
const parsed = new WeakMap<PlainRumor, DialogEntry | 'none'>();

export async function readDialogs(
  communityIdHex: CommunityId,
  channels: readonly CommunityChannel[],
  rumors: readonly PlainRumor[],
): Promise<ReadDialogs> {
  const read = await mapInSlices(rumors, (rumor) => {
    const entry = parsed.get(rumor) ?? parseDialogEntry(rumor.content, communityIdHex) ?? 'none';
    parsed.set(rumor, entry);
    return entry === 'none' ? [] : [{ entry, rumor }];
  });
  const entries = read.flat();
  const anchors = entries.flatMap(({ entry, rumor }) => (entry.type === 'anchor' ? [{ entry, rumor }] : []));
  return { entries, provenAnchors: await findProvenAnchors(communityIdHex, channels, anchors) };
}

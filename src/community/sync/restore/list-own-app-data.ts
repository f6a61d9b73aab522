// What this account has added to what members keep together: topics of messages, dialogs and definitions.
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import { APP_DATA, appDataLabel, currentAppDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { Community, PlainRumor, StreamKey } from '#src/community/protocol/types.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { type OwnRumor, ownRumorOf } from './own-rumor.ts';
import type { ListedRumors, RestoreContext } from './types.ts';

const MOST = 15;

export async function listOwnAppData(context: RestoreContext): Promise<ListedRumors<OwnRumor>> {
  const { community, me } = context;
  const own = (await loadPlaneRumors(community.idHex, 'appData')).filter(({ author }) => author === me);
  // Whoever has written more looks for others each time.
  const some = own.length > MOST ? own.toSorted(() => Math.random() - 0.5).slice(0, MOST) : own;
  const owed = some.flatMap((row) => {
    const streamKey = streamKeyOf(community, row);
    return streamKey ? [ownRumorOf(context, row, streamKey)] : [];
  });
  return { owed: await Promise.all(owed), hasMore: some.length < own.length };
}

/** It was written under the root of its time. */
function streamKeyOf({ heldRoots, idHex }: Community, { createdAt, tags }: PlainRumor): StreamKey | undefined {
  const label = tagValue(tags, 'd');
  const appId = Object.values(APP_DATA).find((id) => appDataLabel(id, idHex) === label);
  const [root] = heldRoots
    .filter(({ retiredAt = Infinity }) => retiredAt >= createdAt)
    .toSorted((a, b) => Number(a.epoch - b.epoch));
  return appId && root && currentAppDataStreamKey({ idHex, root: root.key, rootEpoch: root.epoch }, appId);
}

// Lists this account's entries in the data that members keep together: topics of messages, dialogs, definitions, and
// what members state about themselves.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import {
  APP_DATA,
  appDataLabel,
  currentAppDataStreamKey,
  isLabelled,
} from '#src/community/protocol/app-data/app-data-streams.ts';
import type { Community, PlainRumor, StreamKey } from '#src/community/protocol/types.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { type OwnRumor, ownRumorOf } from './own-rumor.ts';
import { rootInForce } from './root-in-force.ts';
import type { ListedRumors, RestoreContext } from './types.ts';

const MOST = 15;

export async function listOwnAppData(context: RestoreContext): Promise<ListedRumors<OwnRumor>> {
  const { community, me } = context;
  const rows = withoutReplaced(
    (await loadPlaneRumors(community.idHex, 'appData')).filter(({ author }) => author === me),
    community.idHex,
  );
  // If there are more, each check selects other ones.
  const some = rows.length > MOST ? rows.toSorted(() => Math.random() - 0.5).slice(0, MOST) : rows;
  const owed = some.flatMap((row) => {
    const streamKey = streamKeyOf(community, row);
    return streamKey ? [ownRumorOf(context, row, streamKey)] : [];
  });
  return { owed: await Promise.all(owed), hasMore: some.length < rows.length };
}

/** Entries replaced by newer ones aren't needed. */
function withoutReplaced(rows: readonly PlainRumor[], communityId: CommunityId): readonly PlainRumor[] {
  const labels = new Set<string>(Object.values(APP_DATA).map((id) => appDataLabel(id, communityId)));
  const newest = new Map<string, PlainRumor>();
  for (const row of rows) {
    const name = tagValue(row.tags, 'd') ?? '';
    const place = labels.has(name) ? row.rumorId : name;
    if ((newest.get(place)?.ms ?? -Infinity) < row.ms) newest.set(place, row);
  }
  return [...newest.values()];
}

/** The stream of the root that was in force at the time. */
function streamKeyOf(community: Community, { createdAt, tags }: PlainRumor): StreamKey | undefined {
  const { idHex } = community;
  const name = tagValue(tags, 'd');
  const appId = Object.values(APP_DATA).find((id) => isLabelled(name, appDataLabel(id, idHex)));
  const { epoch, key } = rootInForce(community, createdAt);
  return appId && currentAppDataStreamKey({ idHex, root: key, rootEpoch: epoch }, appId);
}

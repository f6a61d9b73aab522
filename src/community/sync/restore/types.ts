import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community, ControlState, StreamKey } from '#src/community/protocol/types.ts';

/** Whose device looks, and what it knows at this moment. */
export interface RestoreContext {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly me: Pubkey;
  readonly localSecret: Uint8Array | undefined;
  readonly community: Community;
  readonly control: ControlState;
  readonly signal: AbortSignal;
}

/** Something that has to stand on the community's relays. */
export interface OwedRumor {
  readonly rumorId: EventId;
  readonly streamKey: StreamKey;
  /** In unix seconds. */
  readonly createdAt: number;
  /** A new wrap, dated now. Nothing when this device can't make one without asking somebody. */
  readonly wrap: () => Promise<NostrEvent | undefined>;
}

export interface ListedRumors<Owed extends OwedRumor = OwedRumor> {
  readonly owed: readonly Owed[];
  readonly hasMore: boolean;
}

/** One sort of things that this account looks after. */
export interface RestorePart<Owed extends OwedRumor = OwedRumor> {
  /** As many as one look takes; the next one goes on from there. */
  readonly listOwed: (context: RestoreContext) => Promise<ListedRumors<Owed>>;
  /**
   * Those of which no relay has a good copy; nothing while too few relays answer to tell. `lostAtSecs`: they were missing then,
   * and what is missing still is sent again.
   */
  readonly findMissing: (
    context: RestoreContext,
    owed: readonly Owed[],
    lostAtSecs?: number,
  ) => Promise<readonly Owed[] | undefined>;
  /** How many are no burden for relays when all of them are read every twenty minutes. */
  readonly easilyRead?: number;
  /** For what several can restore. */
  readonly waitForTurn?: (context: RestoreContext) => Promise<void>;
}

/** Names it among all others: the same can stand in more than one stream. */
export const placeOf = (streamPk: Pubkey, rumorId: EventId): string => `${streamPk}:${rumorId}`;
export const placeOfOwed = ({ rumorId, streamKey }: OwedRumor): string => placeOf(streamKey.pk, rumorId);

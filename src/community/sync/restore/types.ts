import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community, ControlState, StreamKey } from '#src/community/protocol/types.ts';

/** The account that checks for missing events, and the data that it has. */
export interface RestoreContext {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly me: Pubkey;
  readonly localSecret: Uint8Array | undefined;
  readonly community: Community;
  readonly control: ControlState;
  readonly signal: AbortSignal;
}

/** An event that has to be on the community's relays. */
export interface OwedRumor {
  readonly rumorId: EventId;
  readonly streamKey: StreamKey;
  /** In unix seconds. */
  readonly createdAt: number;
  /** Creates a new wrap with the current date. Resolves to `undefined` if that would require prompting the user. */
  readonly wrap: () => Promise<NostrEvent | undefined>;
}

export interface ListedRumors<Owed extends OwedRumor = OwedRumor> {
  readonly owed: readonly Owed[];
  readonly hasMore: boolean;
}

/** A type of events that this account maintains. */
export interface RestorePart<Owed extends OwedRumor = OwedRumor> {
  /** Returns as many as one check can process. The next one continues from there. */
  readonly listOwed: (context: RestoreContext) => Promise<ListedRumors<Owed>>;
  /**
   * The rumors of which no relay has a valid copy; `undefined` if too few relays answer. `lostAtSecs`: when they were
   * first found missing; those still missing are sent again.
   */
  readonly findMissing: (
    context: RestoreContext,
    owed: readonly Owed[],
    lostAtSecs?: number,
  ) => Promise<readonly Owed[] | undefined>;
  /** The number of events that relays can easily return every twenty minutes. */
  readonly easilyRead?: number;
  /** For events that several members can restore. */
  readonly waitForTurn?: (context: RestoreContext) => Promise<void>;
}

/** Identifies a rumor in a stream, because the same rumor can be in several. */
export const placeOf = (streamPk: Pubkey, rumorId: EventId): string => `${streamPk}:${rumorId}`;
export const placeOfOwed = ({ rumorId, streamKey }: OwedRumor): string => placeOf(streamKey.pk, rumorId);

// The streams whose keys are derived from the community's roots or a channel's own keys.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { StreamKeyInput } from '#src/community/protocol/keys/stream-key-memo.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type {
  ChannelKey,
  ChannelStream,
  Community,
  Epoch,
  HeldRoot,
  StreamKey,
} from '#src/community/protocol/types.ts';

interface StreamSecret {
  readonly epoch: Epoch;
  readonly key: Uint8Array;
  readonly retiredAt?: number;
}

/**
 * Stream keys are derived on demand: a community has hundreds of channels with a key per root, and most are never read.
 */
class DerivedStream implements ChannelStream {
  readonly epoch: Epoch;
  declare readonly retiredAt?: number;
  readonly #id: Uint8Array;
  readonly #secret: Uint8Array;
  #group: StreamKey | undefined;

  constructor(id: Uint8Array, { epoch, key, retiredAt = Infinity }: StreamSecret) {
    this.epoch = epoch;
    this.#id = id;
    this.#secret = key;
    if (retiredAt < Infinity) this.retiredAt = retiredAt;
  }

  get group(): StreamKey {
    return (this.#group ??= deriveChannelStreamKey(this.#secret, this.#id, this.epoch));
  }

  /** `undefined` if the key has been derived. */
  get missingKey(): StreamKeyInput | undefined {
    return this.#group ? undefined : ['tavrine/channel', this.#secret, this.#id, this.epoch];
  }
}

/** The streams for a channel's own keys, the current one first. */
export const keyStreams = ({ epoch, id, key, priors }: ChannelKey): ChannelStream[] =>
  [{ epoch, key }, ...priors].map((secret) => new DerivedStream(id, secret));

/** By roots and channel. A large community has thousands, and every list of its channels needs them. */
const publicStreams = new WeakMap<readonly HeldRoot[], Map<ChannelId, readonly ChannelStream[]>>();

/** The streams of a public channel. */
export function rootStreams({ heldRoots }: Community, id: Uint8Array, idHex: ChannelId): readonly ChannelStream[] {
  let ofRoots = publicStreams.get(heldRoots);
  if (!ofRoots) publicStreams.set(heldRoots, (ofRoots = new Map()));
  let streams = ofRoots.get(idHex);
  if (!streams) ofRoots.set(idHex, (streams = heldRoots.map((root) => new DerivedStream(id, root))));
  return streams;
}

/** The same for a channel that became private at `closedSecs`. */
export const closedRootStreams = ({ heldRoots }: Community, id: Uint8Array, closedSecs: number): ChannelStream[] =>
  heldRoots.map(
    (root) => new DerivedStream(id, { ...root, retiredAt: Math.min(root.retiredAt ?? Infinity, closedSecs) }),
  );

export const missingKeyOf = (stream: ChannelStream): StreamKeyInput | undefined =>
  stream instanceof DerivedStream ? stream.missingKey : undefined;

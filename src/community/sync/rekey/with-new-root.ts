import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelKey, Community, Epoch, HeldRoot } from '#src/community/protocol/types.ts';

export interface NewRoot {
  readonly epoch: Epoch;
  readonly key: Uint8Array;
  readonly controlPk?: Pubkey | undefined;
  readonly controlRoot?: Uint8Array | undefined;
  readonly refounder: Pubkey;
}

/** Changes the community's root. The previous one stays readable up to the second in which it was replaced. */
export function withNewRoot(community: Community, root: NewRoot, retiredAtSecs: number): Community {
  const { controlPk: _, controlRoot: __, ...rest } = community;
  const { controlPk, controlRoot, epoch, key, refounder } = root;
  const older = community.heldRoots
    .filter((held) => held.epoch !== epoch)
    .map((held): HeldRoot => {
      const isReplaced = held.epoch === community.rootEpoch && held.retiredAt === undefined;
      return isReplaced ? { ...held, retiredAt: retiredAtSecs } : held;
    });
  return {
    ...rest,
    root: key,
    rootEpoch: epoch,
    ...(controlPk && { controlPk }),
    ...(controlRoot && { controlRoot }),
    heldRoots: [{ epoch, key, refounder, ...(controlPk && { controlPk }) }, ...older],
    refounder,
  };
}

/** The same for a private channel's key. */
export const withNewChannelKey = (
  channel: ChannelKey,
  { epoch, key }: Pick<ChannelKey, 'epoch' | 'key'>,
  retiredAtSecs: number,
): ChannelKey => ({
  ...channel,
  epoch,
  key,
  priors: [{ key: channel.key, epoch: channel.epoch, retiredAt: retiredAtSecs }, ...channel.priors],
});

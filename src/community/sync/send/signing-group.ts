import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { CommunityChannel, ControlState, StreamKey } from '#src/community/protocol/types.ts';
import { writerSigningGroup } from '../keys/writer-binding.ts';
import { writerStreamKeyAt } from '../keys/writer-keys.ts';
import { writerEpochOf } from '#src/community/protocol/writers/writer-tags.ts';

/** The key for sending an older message again; `undefined` if it isn't available any more. */
export function signingGroupOf(
  communityIdHex: CommunityId,
  { idHex, streams }: Pick<CommunityChannel, 'idHex' | 'streams'>,
  state: ControlState | undefined,
  { epoch, tags }: { readonly epoch: string; readonly tags: readonly string[][] },
): StreamKey | undefined {
  const group = streams.find((stream) => !stream.writer && String(stream.epoch) === epoch)?.group;
  const writerEpoch = writerEpochOf(tags);
  if (!group || writerEpoch === undefined) return group?.sk && group;
  const log = state?.writers?.get(idHex);
  const key = log && writerStreamKeyAt(communityIdHex, idHex, log, writerEpoch);
  return key?.sk && writerSigningGroup({ sk: key.sk, pk: key.pk }, group);
}

// Each root of a community has a control stream. Where it has a control address of its own, only staff write there.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { translate } from '#src/i18n/translate.ts';
import { sealStreamRumor } from '../codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '../codec/wrap-stream-seal.ts';
import { deriveControlSignerKey, deriveControlStreamKey } from '../keys/stream-keys.ts';
import { PLAIN_SEAL_KIND } from '../kinds.ts';
import type { Community, HeldRoot, StreamKey, StreamRumor } from '../types.ts';

const NO_WRITE_KEY = {
  id: 'tavrineControl.noWriteKey',
  defaultMessage: "Only community staff hold this community's write key; ask a moderator to re-send it.",
};

export const currentControlStreamKey = (community: Community): StreamKey =>
  controlKeyOf(community, { epoch: community.rootEpoch, key: community.root, controlPk: community.controlPk });

export const heldControlStreamKeys = (community: Community): StreamKey[] =>
  community.heldRoots.map((root) => controlKeyOf(community, root));

function controlKeyOf(community: Community, { controlPk, epoch, key }: HeldRoot): StreamKey {
  const { controlRoot, id, rootEpoch } = community;
  const derived = deriveControlStreamKey(key, id, epoch);
  if (!controlPk) return derived;
  const signer = controlRoot && epoch === rootEpoch ? deriveControlSignerKey(controlRoot, id, epoch) : undefined;
  return {
    pk: controlPk,
    convKey: derived.convKey,
    restricted: true,
    ...(signer?.pk === controlPk && { sk: signer.sk }),
  };
}

/** The key under which the community's next edition goes out; fails for a member who may only read there. */
export function controlWriteKey(community: Community): StreamKey & { readonly sk: Uint8Array } {
  const key = currentControlStreamKey(community);
  const { sk } = key;
  if (!sk) throw new Error(translate(NO_WRITE_KEY));
  return { ...key, sk };
}

/** An edition on its way. Its seal is a plain one, so that it can move on when the community gets a new root. */
export async function wrapControlEdition(
  rumor: StreamRumor,
  streamKey: StreamKey,
  signer: Pick<Signer, 'signEvent'>,
): Promise<NostrEvent> {
  return wrapStreamSeal(await sealStreamRumor(rumor, PLAIN_SEAL_KIND, streamKey, signer), streamKey);
}

import { bytesToHex } from '@noble/hashes/utils.js';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { addEditionBinding } from '#src/community/protocol/editions/build-control-edition.ts';
import { buildSignalEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { ROOT_SIGNAL, rootVoucherOf } from '#src/community/protocol/fold/root-voucher.ts';
import { editionBindingKey, signalEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { nextEditionFields } from '../control/next-edition.ts';
import { controlWriteKey, wrapControlEdition } from '../control/wrap-control-edition.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { sendNewWrap } from './kept-wraps.ts';
import { sendToRelays } from './send-key-rumor.ts';

interface VoucherAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
}

/**
 * Signs that these keys are the community's, for people who join by an invite link. Resolves to `false` if no relay
 * accepts it.
 */
export async function vouchForRoot(
  { pool, user }: VoucherAccess,
  community: Community,
  state: Pick<ControlState, 'heads' | 'ownerHex'>,
  sendWrap = sendNewWrap,
): Promise<boolean> {
  const { id, idHex, relays } = community;
  const entity = signalEntityId(id, ROOT_SIGNAL);
  const streamKey = controlWriteKey(community);
  registerStreamAuthKeys([streamKey], relays);
  const make = () => {
    const fields = nextEditionFields(state, id, user.pubkey, entity);
    const edition = buildSignalEdition(id, ROOT_SIGNAL, rootVoucherOf(community), fields);
    return wrapControlEdition(addEditionBinding(edition, editionBindingKey(id)), streamKey, user.signer);
  };
  // The entity id is used as the key, because there is one voucher per root, whatever its date.
  const wrap = await sendWrap(bytesToHex(entity) as EventId, make, (made) => sendToRelays(pool, relays, made));
  if (wrap) await ingestPlaneRumors(idHex, [openStreamRumor(wrap, streamKey)], 'control');
  return wrap !== undefined;
}

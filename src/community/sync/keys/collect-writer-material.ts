// Receives writer keys and certificates that others have sent to this account.
import { bytesToHex } from '@noble/hashes/utils.js';
import { base64ToBytes } from '#src/core/base64.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { recipientLocator, unwrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import { isSuppressed, suppressRetry } from './retry-suppression.ts';
import { certifierScopeId, writerScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelWriterKey } from '#src/community/protocol/keys/stream-keys.ts';
import { holdsSendInChannel, managesWriters } from '#src/community/protocol/roster/may-send-in-channel.ts';
import type { AccessDelivery, ControlState } from '#src/community/protocol/types.ts';
import { isValidWriterCertificate } from '#src/community/protocol/writers/writer-certificate.ts';
import {
  heldCertifierSecret,
  isSecretOf,
  storedWriterCertificate,
  storeWriterMaterial,
  writerSecretFor,
} from './writer-keys.ts';
import { certifierOf, currentWriterSpan } from '#src/community/protocol/writers/writer-log.ts';

/** What this account is missing for the current writer epoch of a channel. */
export interface MissingWriterMaterial {
  readonly epoch: number;
  readonly pk: Pubkey;
  readonly key: boolean;
  readonly cert: boolean;
  readonly certifier: boolean;
}

export function missingWriterMaterial(
  state: ControlState,
  communityId: Uint8Array,
  channelIdHex: ChannelId,
  me: Pubkey,
): MissingWriterMaterial | undefined {
  const log = state.writers?.get(channelIdHex);
  const span = log && currentWriterSpan(log);
  if (!span) return undefined;
  const { epoch, pk } = span;
  const communityIdHex = bytesToHex(communityId) as CommunityId;
  const mayPost = holdsSendInChannel(state, channelIdHex, me);
  const manages = managesWriters(state, me);
  const isCertified = certifierOf(log, epoch) !== undefined;
  const key = (mayPost || manages) && !writerSecretFor(communityIdHex, channelIdHex, epoch, pk);
  const cert = mayPost && isCertified && storedWriterCertificate(communityId, log, epoch, me) === undefined;
  const certifier = manages && isCertified && !heldCertifierSecret(communityIdHex, log, epoch);
  return key || cert || certifier ? { epoch, pk, key, cert, certifier } : undefined;
}

/**
 * Resolves to whether the deliveries contained anything missing. `store` must encrypt its values; `decrypt` may prompt
 * the user.
 */
export async function collectWriterMaterial(
  store: KvStore,
  deliveries: readonly AccessDelivery[],
  state: ControlState,
  communityId: Uint8Array,
  channelIdHex: ChannelId,
  me: Pubkey,
  decrypt: (sender: Pubkey, ciphertext: string) => Promise<string>,
): Promise<boolean> {
  const missing = missingWriterMaterial(state, communityId, channelIdHex, me);
  const log = state.writers?.get(channelIdHex);
  if (!missing || !log) return false;
  const { epoch, pk } = missing;
  const channelId = parseHex32(channelIdHex);
  const certifierPk = certifierOf(log, epoch);

  /** The first secret for this account that passes the test. Rejected ones aren't decrypted again for a while. */
  async function findSecret(
    scopeId: Uint8Array,
    writer: Pubkey,
    label: string,
    isWanted: (secret: Uint8Array) => boolean,
  ): Promise<Uint8Array | undefined> {
    const scopeHex = bytesToHex(scopeId);
    for (const { deliverer, blobs } of deliveriesFor(deliveries, scopeHex, epoch, writer)) {
      const locator = recipientLocator(deliverer, me, scopeHex, epoch);
      for (const { wrapped } of blobs.filter((blob) => blob.locator.toLowerCase() === locator)) {
        if (isSuppressed(label, deliverer, wrapped)) continue;
        try {
          const secret = unwrapEpochKey(base64ToBytes(await decrypt(deliverer, wrapped)), scopeId, epoch);
          if (isWanted(secret)) return secret;
        } catch {
          // damaged, or the signer refused; another delivery may contain the same secret
        }
        suppressRetry(label, deliverer, wrapped);
      }
    }
    return undefined;
  }

  const writerScope = writerScopeId(channelId);
  const cert = missing.cert
    ? deliveriesFor(deliveries, bytesToHex(writerScope), epoch, pk)
        .flatMap(({ certs }) => certs.filter(([member]) => member === me))
        .find(([, signature]) => isValidWriterCertificate(communityId, log, epoch, me, signature))?.[1]
    : undefined;
  const secret = missing.key
    ? await findSecret(
        writerScope,
        pk,
        `writer:${channelIdHex}:${epoch}:${pk}`,
        (candidate) => deriveChannelWriterKey(candidate, channelId, epoch).pk === pk,
      )
    : undefined;
  const certifier =
    missing.certifier && certifierPk
      ? await findSecret(
          certifierScopeId(channelId),
          certifierPk,
          `certifier:${channelIdHex}:${epoch}:${certifierPk}`,
          (candidate) => isSecretOf(candidate, certifierPk),
        )
      : undefined;
  if (cert === undefined && !secret && !certifier) return false;
  const communityIdHex = bytesToHex(communityId) as CommunityId;
  await storeWriterMaterial(store, communityIdHex, channelIdHex, epoch, { secret, cert, certifier });
  return true;
}

const deliveriesFor = (
  deliveries: readonly AccessDelivery[],
  scopeIdHex: string,
  epoch: number,
  writer: Pubkey,
): readonly AccessDelivery[] =>
  deliveries.filter(
    (delivery) =>
      delivery.form === 'access' &&
      delivery.scopeIdHex === scopeIdHex &&
      delivery.newEpoch === BigInt(epoch) &&
      delivery.writer === writer,
  );

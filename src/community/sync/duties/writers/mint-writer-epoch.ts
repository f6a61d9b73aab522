// Starts a new writer epoch: a new key for writing in a restricted channel, sent to everyone who may.
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { certifierScopeId, writerScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelWriterKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { StreamRumor } from '#src/community/protocol/types.ts';
import { nextWriterEpoch } from '#src/community/protocol/writers/change-writer-log.ts';
import { signWriterCertificate, writerCertDigest } from '#src/community/protocol/writers/writer-certificate.ts';
import { emptyWriterLog } from '#src/community/protocol/writers/writer-log.ts';
import { foldControlFromStore } from '../../control/fold-control.ts';
import { publishControlEdition } from '../../control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { mintedWriterSecrets, storeOwnWriterSecret } from '../../keys/writer-keys.ts';
import { withChannelKeys } from '../../rekey/key-locks.ts';
import { joinedMembers, writerCandidates } from '../access-candidates.ts';
import type { DutyContext, DutyView } from '../types.ts';
import { buildKeyDeliveries, publishWriterDeliveries } from './publish-writer-deliveries.ts';
import { buildWriterLedgerEdition, logText, nextEntryMs, stopOutdatedWriters } from './write-writer-log.ts';
import { writerStanding } from './writer-standing.ts';

/**
 * `cut`: members who may no longer write. Resolves to `false` if there was nothing to do or another device was faster.
 */
export async function mintWriterEpoch(
  context: DutyContext,
  channelId: ChannelId,
  cut: readonly Pubkey[],
): Promise<boolean> {
  const { access, freshen, now, refresh, signal } = context;
  if (!now()?.guestbook.isWalked) throw new Error("this community's memberlist isn't read whole yet; nothing minted");
  if (!(await stopOutdatedWriters(context, channelId))) return false;
  const view = now();
  const mint = view && !signal.aborted ? await buildWriterMint(context, view, channelId, cut) : undefined;
  if (!view || !mint) return false;

  const { community, control } = view;
  const planned = logText(control.writers?.get(channelId));
  if (!(await freshen()) || signal.aborted) return false;
  if (logText(now()?.control.writers?.get(channelId)) !== planned) return false;
  const publish = async () => {
    const state = await foldControlFromStore(community);
    if (signal.aborted || logText(state.writers?.get(channelId)) !== planned) return false;
    const { ownCert, secret } = mint;
    if (ownCert) {
      await storeOwnWriterSecret(access.secrets, community.idHex, channelId, mint.epoch, secret, ownCert);
    }
    await publishControlEdition(access.pool, community, access.user.signer, mint.edition);
    return true;
  };
  const isBegun = await withChannelKeys(access, community, () => runSerialByKey(community.idHex, publish));
  if (!isBegun) return false;
  await publishWriterDeliveries(access, community, channelId, mint.deliveries);
  await refresh();
  syncLog('writers', `${community.idHex.slice(0, 8)} #${channelId.slice(0, 8)}: minted writer epoch ${mint.epoch}`);
  return true;
}

interface WriterMint {
  readonly epoch: number;
  readonly secret: Uint8Array;
  readonly edition: StreamRumor;
  readonly deliveries: readonly StreamRumor[];
  /** `undefined` if this account may not write in the channel. */
  readonly ownCert?: string;
}

async function buildWriterMint(
  { access: { secrets, user } }: DutyContext,
  view: DutyView,
  channelId: ChannelId,
  cut: readonly Pubkey[],
): Promise<WriterMint | undefined> {
  const { community, control, guestbook } = view;
  const me = user.pubkey;
  const epoch = nextWriterEpoch(control.writers?.get(channelId) ?? emptyWriterLog(channelId));
  if (epoch === undefined) return undefined;
  const { certifier, secret } = await mintedWriterSecrets(secrets, community.idHex, channelId, epoch);
  const id = parseHex32(channelId);
  const { pk } = deriveChannelWriterKey(secret, id, epoch);
  const certifierPk = bytesToHex(schnorr.getPublicKey(certifier)) as Pubkey;
  const time = nowMs();
  const root = Number(community.rootEpoch);
  const spell = { kind: 'writer', epoch, pk, root, by: me, certifier: certifierPk } as const;
  const entry = { spell, atMs: await nextEntryMs(view, channelId, time) };
  const edition = buildWriterLedgerEdition(community, control, channelId, me, entry, time);
  if (!edition) return undefined;

  const { manages, writes } = writerStanding(control, channelId, joinedMembers(guestbook.members));
  const candidates = writerCandidates(control, guestbook.members, me);
  const writers = candidates.filter((member) => manages(member) || (!cut.includes(member) && writes(member)));
  const managers = writers.filter((member) => member !== me && manages(member));
  const certs = new Map(
    writers.map((member) => [
      member,
      signWriterCertificate(certifier, writerCertDigest(community.id, channelId, epoch, member)),
    ]),
  );
  const common = { epoch, timeSecs: Math.floor(time / 1000) };
  const writerKey = { ...common, scopeIdHex: bytesToHex(writerScopeId(id)), writer: pk, certs, isMint: true };
  const certifierKey = { ...common, scopeIdHex: bytesToHex(certifierScopeId(id)), writer: certifierPk };
  const ownCert = certs.get(me);
  return {
    epoch,
    secret,
    edition,
    deliveries: [
      ...(await buildKeyDeliveries(user, writerKey, secret, writers)),
      ...(managers.length > 0 ? await buildKeyDeliveries(user, certifierKey, certifier, managers) : []),
    ],
    ...(ownCert && { ownCert }),
  };
}

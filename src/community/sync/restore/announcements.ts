// Members who were away find the current keys through the announcements of earlier ones. So managers restore these
// announcements with their authors' signatures.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { announcementKey } from '#src/core/names/kv-prefixes.ts';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { mayRotateChannels } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import { deriveBaseRekeyPseudonymKey, deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { isCommunityManager } from '#src/community/protocol/roster/member-permissions.ts';
import type {
  Community,
  ControlState,
  Epoch,
  Hex64,
  OpenedRumorRow,
  PlainRumor,
  StreamKey,
} from '#src/community/protocol/types.ts';
import { waitForTurn } from '../duties/backstop-delay.ts';
import { keepAnnouncement } from '../rekey/kept-announcements.ts';
import { readRekeyScopes } from '../rekey/read-rekey-scopes.ts';
import { loadRekeyRumorsFor } from '../store/rekey-rumors.ts';
import { findMissingAtAddresses } from './find-missing-at-addresses.ts';
import { rootInForce } from './root-in-force.ts';
import { sealAgain } from './seal-again.ts';
import { type OwedRumor, placeOf, placeOfOwed, type RestoreContext, type RestorePart } from './types.ts';

/** Each contains keys for up to 60 members. */
const MOST = 1_000;
const PAGE = 100;
const MAX_CHANNEL_KEYS = 30;

export const announcements: RestorePart = {
  listOwed,
  findMissing,
  easilyRead: 50,
  waitForTurn: ({ control, me, signal }) => waitForTurn(control, me, signal),
};

/** The replacement of one key by another. */
interface KeyStep {
  readonly scopeIdHex: Hex64;
  readonly newEpoch: Epoch;
  /** The address of the announcement; `undefined` if it isn't the one that members followed. */
  readonly addressOf: (rumor: PlainRumor) => StreamKey | undefined;
}

async function listOwed(context: RestoreContext) {
  const { community, control, me, pool, signal } = context;
  if (!isCommunityManager(control.roster, me, control.ownerHex)) return { owed: [], hasMore: false };
  const roots = rootSteps(community);
  const steps = [...roots, ...channelSteps(community, control)];
  let rumors = await loadRekeyRumorsFor(community.idHex, steps);
  const unread = roots.filter((step) => !rumors.some((rumor) => isOf(step, rumor)));
  if (unread.length > 0) {
    // A member who created a key or joined with it has never read its announcement.
    await readRekeyScopes(patientPool(pool), community, [{ keys: unread.map(({ address }) => address) }], signal);
    rumors = await loadRekeyRumorsFor(community.idHex, steps);
  }
  const owed = rumors.flatMap((rumor) => {
    const streamKey = steps.find((step) => isOf(step, rumor))?.addressOf(rumor);
    return streamKey ? owedAt(context, streamKey, rumor) : [];
  });
  return { owed: owed.toSorted((a, b) => b.createdAt - a.createdAt).slice(0, MOST), hasMore: false };
}

/** Keys delivered to individual members have other addresses. */
const isOf = ({ newEpoch, scopeIdHex }: KeyStep, { tags }: PlainRumor): boolean =>
  tagValue(tags, 'scope')?.toLowerCase() === scopeIdHex &&
  tagValue(tags, 'newepoch') === String(newEpoch) &&
  tagValue(tags, 'delivery') === undefined;

function owedAt({ community, localSecret, me }: RestoreContext, streamKey: StreamKey, rumor: PlainRumor): OwedRumor {
  const { author, createdAt, rumorId } = rumor;
  const wrap = async () => {
    const key = announcementKey(community.idHex, placeOf(streamKey.pk, rumorId));
    const isOwn = author === me && localSecret !== undefined;
    const seal = isOwn ? await sealAgain(rumor, streamKey, localSecret) : await getLocalDb().kv.get(key);
    return seal ? wrapStreamSeal(seal as NostrEvent, streamKey, nowSeconds()) : undefined;
  };
  return { rumorId, createdAt, streamKey, wrap };
}

function findMissing(context: RestoreContext, owed: readonly OwedRumor[], sinceSecs?: number) {
  const places = new Set(owed.map(placeOfOwed));
  const onOpened = async (rows: readonly OpenedRumorRow[]) => {
    const found = rows.filter(({ rumorId, streamPk }) => places.has(placeOf(streamPk, rumorId)));
    for (const row of found) await keepAnnouncement(context.community.idHex, row);
  };
  return findMissingAtAddresses(context, owed, { pageWraps: PAGE, sinceSecs, onOpened });
}

/**
 * Only the root in force counts. Announcing a competing one again would look like a lock-out to all members who aren't
 * in it.
 */
const rootSteps = ({ heldRoots, id }: Community): (KeyStep & { readonly address: StreamKey })[] =>
  heldRoots.flatMap(({ epoch, refounder }) => {
    const before = heldRoots.find((root) => root.epoch === epoch - 1n);
    if (!before || !refounder) return [];
    const address = deriveBaseRekeyPseudonymKey(before.key, id, epoch);
    const prevCommit = bytesToHex(epochKeyCommitment(before.epoch, before.key));
    const addressOf = ({ author, tags }: PlainRumor) =>
      author === refounder && tagValue(tags, 'prevcommit') === prevCommit ? address : undefined;
    return { scopeIdHex: ROOT_SCOPE_HEX, newEpoch: epoch, address, addressOf };
  });

function channelSteps(community: Community, control: ControlState): KeyStep[] {
  const steps = community.privateChannels.flatMap((channel) =>
    [channel, ...channel.priors].map(({ epoch }): KeyStep => {
      const addressOf = ({ author, createdAt }: PlainRumor) =>
        mayRotateChannels(control, author as Pubkey)
          ? deriveRekeyPseudonymKey(rootInForce(community, createdAt).key, channel.id, epoch)
          : undefined;
      return { scopeIdHex: bytesToHex(channel.id), newEpoch: epoch, addressOf };
    }),
  );
  return steps.filter(({ newEpoch }) => newEpoch > 0n).slice(0, MAX_CHANNEL_KEYS);
}

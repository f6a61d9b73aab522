// All control entries are published through this file.
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import { communityControlScope } from '#src/core/names/wire-scopes.ts';
import { oweToRelays } from '#src/core/publish/owe-to-relays.ts';
import { sendAtPace } from '#src/core/publish/send-at-pace.ts';
import { refusalKind } from '#src/core/relay/relay-rejection-text.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { addEditionBinding } from '#src/community/protocol/editions/build-control-edition.ts';
import { EDITION, RANKED_EDITION_KINDS } from '#src/community/protocol/kinds.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { editionBindingKey } from '#src/community/protocol/keys/entity-ids.ts';
import { isRankedRoster, rosterSource } from '#src/community/protocol/roster/fold-ranked-roster.ts';
import type { Community, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { areDutiesOwed } from '../duties/are-duties-owed.ts';
import { SettleJournal } from '../duties/settle-journal.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { readDissolvedAt, storedDissolveMarker } from './dissolution.ts';
import { loadFoldedControlState } from './fold-control.ts';
import { settleAfterFirstSuccess } from './settle-after-first-success.ts';
import { controlWriteKey, wrapControlEdition } from './wrap-control-edition.ts';

const TEXTS = messageDescriptorMap({
  dissolved: {
    id: 'useControlPlane.dissolved',
    defaultMessage: 'This community has been dissolved; it accepts no changes.',
  },
  signerTimeout: {
    id: 'useControlPlane.signerTimeout',
    defaultMessage: "Your signer didn't answer, so the change wasn't made. Check it and try again.",
  },
  noRelaysConfigured: {
    id: 'useControlPlane.noRelaysConfigured',
    defaultMessage: 'No relay accepted the change: the community has no relays configured.',
  },
  noRelayAcceptedWithReasons: {
    id: 'useControlPlane.noRelayAcceptedWithReasons',
    defaultMessage: 'No relay accepted the change: {reasons}',
  },
  noRelayAccepted: { id: 'useControlPlane.noRelayAccepted', defaultMessage: 'No relay accepted the change.' },
});
const SIGNER_TIMEOUT_MS = 60_000;
const RELAY_TIMEOUT_MS = 8_000;
const LOGIN_WAIT_MS = 1_500;

const rosterChanges = new ListenersByKey<CommunityId>();

/** Signs an edition and publishes it to the community's relays, or to `relays`. Rejects with a message for the user. */
export async function publishControlEdition(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  signer: Pick<Signer, 'signEvent'>,
  editionRumor: StreamRumor,
  { relays = community.relays }: { readonly relays?: readonly string[] } = {},
): Promise<void> {
  const { id, idHex, rootEpoch } = community;
  if (await isKnownDissolved(community)) throw new Error(translate(TEXTS.dissolved));
  const stateBefore = await loadFoldedControlState(idHex);
  const isRanked = stateBefore?.rankedRoster ?? (await isStoredRosterRanked(community));
  const rumor = isRanked ? addEditionBinding(editionRumor, editionBindingKey(id)) : editionRumor;
  const streamKey = controlWriteKey(community);
  const isOfRoster = RANKED_EDITION_KINDS.has(tagValue(rumor.tags, 'vsk') ?? '') || isNewChannel(rumor);
  const isFollowedUp = isOfRoster && areDutiesOwed(stateBefore, community, rumor.pubkey);
  const owe = async () => {
    if (isFollowedUp) await new SettleJournal(idHex, rumor.pubkey).owe(stateBefore).catch(() => {});
  };
  const noting = owe();
  const wrap = await signInTime(rumor, streamKey, signer);
  // The page may be closed as soon as a relay has it.
  await noting;

  let reasons = await publish(pool, relays, wrap);
  if (reasons?.some((reason) => ['login', 'members'].includes(refusalKind(reason) ?? ''))) {
    // The login with the stream's key may still be in progress.
    await sleep(LOGIN_WAIT_MS);
    reasons = await publish(pool, relays, wrap);
  }
  if (reasons) throw new Error(refusalText(relays, reasons));

  const isStored = await ingestPlaneRumors(idHex, [openStreamRumor(wrap, streamKey)], 'control', {
    refounded: rootEpoch > 0n,
  });
  if (isStored) announceWireScopes([communityControlScope(idHex)]);
  // A run of the duties that ended while this was being signed has taken it for done.
  await owe();
  if (isOfRoster) rosterChanges.notify(idHex);
}

/** A new channel needs a writer key immediately if its category lets only some members write. */
const isNewChannel = ({ tags }: StreamRumor): boolean =>
  tagValue(tags, 'vsk') === EDITION.channel && tagValue(tags, 'ev') === '1';

/** Notifies about each change of roles, grants, bans or permissions, and each new channel, that this page has published. */
export const onRosterEditionPublished = rosterChanges.subscribe.bind(rosterChanges);

const isKnownDissolved = async (community: Community): Promise<boolean> =>
  (await readDissolvedAt(community.idHex)) !== undefined || (await storedDissolveMarker(community)) !== undefined;

async function isStoredRosterRanked({ id, idHex, owner }: Community): Promise<boolean> {
  const rumors = await loadPlaneRumors(idHex, 'control').catch(() => []);
  return isRankedRoster(rosterSource(decodeControlEditions(rumors), id, owner));
}

async function signInTime(
  rumor: StreamRumor,
  streamKey: StreamKey,
  signer: Pick<Signer, 'signEvent'>,
): Promise<NostrEvent> {
  const controller = new AbortController();
  const timeout = sleep(SIGNER_TIMEOUT_MS, controller.signal).then(() => undefined);
  try {
    const wrap = await Promise.race([wrapControlEdition(rumor, streamKey, signer), timeout]);
    if (!wrap) throw new Error(translate(TEXTS.signerTimeout));
    return wrap;
  } finally {
    controller.abort();
  }
}

/** Resolves to `undefined` if any relay accepted the wrap, otherwise to the relays' reasons. */
async function publish(
  pool: Pick<RelayPool, 'relay'>,
  relays: readonly string[],
  wrap: NostrEvent,
): Promise<Error[] | undefined> {
  const pace = { isUrgent: true, timeoutMs: RELAY_TIMEOUT_MS };
  const sending = relays.map((relay) => sendAtPace(pool, relay, wrap, pace));
  const results = await settleAfterFirstSuccess(sending);
  if (results.some(({ status }) => status === 'fulfilled')) {
    oweToRelays(wrap, relays, sending);
    return undefined;
  }
  return results.flatMap((result) => {
    const reason: unknown = result.status === 'rejected' ? result.reason : undefined;
    // A time-out isn't a reason.
    return reason instanceof Error && reason.name !== 'TimeoutError' ? reason : [];
  });
}

function refusalText(relays: readonly string[], reasons: readonly Error[]): string {
  if (relays.length === 0) return translate(TEXTS.noRelaysConfigured);
  const distinct = [...new Set(reasons.flatMap(({ message }) => message || []))].slice(0, 2);
  if (distinct.length === 0) return translate(TEXTS.noRelayAccepted);
  return translate(TEXTS.noRelayAcceptedWithReasons, { reasons: distinct.join('; ') });
}

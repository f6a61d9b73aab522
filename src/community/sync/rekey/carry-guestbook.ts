// Each root has its own guestbook. Its founder writes a snapshot of the members who are carried over, and the time-outs
// and nicknames that stay in force. Members' own entries are written again by their devices.
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { mapAbreast } from '#src/core/relay/in-slices.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { foldNicknames } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import { foldTimeouts, isTimeoutActive } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import {
  buildNicknameRumor,
  buildSnapshotRumors,
  buildTimeoutRumor,
} from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { canActOnMember, canSetNickname } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type {
  Community,
  ControlState,
  EditionAuthority,
  PlainRumor,
  StreamRumor,
} from '#src/community/protocol/types.ts';
import { authorityCitationFor } from '../control/authority-citation.ts';
import { guestbookRights } from '../control/guestbook-context.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { fillGuestbookAddresses } from '../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { keepWrapsOf } from './kept-wraps.ts';
import type { RefoundJournal } from './refound-journal.ts';
import { sendToRelays } from './send-key-rumor.ts';
import type { KeyAccess } from './types.ts';

const SENT_ABREAST = 4;

/** Rejects unless every part has reached a relay, because members' devices wait for the complete list. */
export async function carryGuestbook(
  { pool, user }: KeyAccess,
  prior: Community,
  next: Community,
  state: ControlState,
  { exclude, newCommit, recipients, rotatedAtMs, snapshotId }: RefoundJournal,
  onProgress: (done: number, total: number) => void,
): Promise<void> {
  const rumors = await fillGuestbookAddresses(prior, await loadPlaneRumors(prior.idHex, 'guestbook'));
  const authority = authorityCitationFor(prior, state, user.pubkey);
  const facts = carryGuestbookFacts(
    rumors,
    prior,
    state,
    { self: user.pubkey, recipients, exclude, authority },
    nowMs(),
  );
  const snapshot = buildSnapshotRumors(user.pubkey, recipients, snapshotId, rotatedAtMs);
  const streamKey = currentGuestbookStreamKey(next);
  registerStreamAuthKeys([streamKey], next.relays);
  const sendWrap = await keepWrapsOf(next.idHex, newCommit);
  const entries = [...snapshot, ...facts];
  let done = 0;
  await mapAbreast(entries, SENT_ABREAST, async (rumor) => {
    const make = () => wrapGuestbookRumor(rumor, streamKey, user.signer);
    const wrap = await sendWrap(rumor.id, make, (made) => sendToRelays(pool, next.relays, made));
    if (!wrap) throw new Error('no relay took the guestbook');
    onProgress(++done, entries.length);
  });
}

interface Carrier {
  readonly self: Pubkey;
  readonly recipients: readonly Pubkey[];
  readonly exclude: readonly Pubkey[];
  readonly authority: EditionAuthority | undefined;
}

/** The active time-outs, and nicknames given by others. */
function carryGuestbookFacts(
  rumors: readonly PlainRumor[],
  community: Community,
  state: ControlState,
  { authority, exclude, recipients, self }: Carrier,
  nowMs: number,
): StreamRumor[] {
  const { banned, ownerHex, roster } = state;
  const context = { ...guestbookRights(state, community.id), nowMs, banned, ownerHex };
  const timeouts = foldTimeouts(rumors, context);
  const excluded = new Set(exclude);
  const running = [...timeouts].filter(
    ([member, timeout]) =>
      !excluded.has(member) &&
      isTimeoutActive(timeout, nowMs) &&
      canActOnMember(roster, self, ownerHex, member, PERMISSIONS.MODERATE_MEMBERS),
  );
  const livePk = currentGuestbookStreamKey(community).pk;
  const live = rumors.filter(({ streamPk }) => streamPk === livePk);
  const staying = new Set(recipients);
  const named = [...foldNicknames(live, { ...context, timeouts })].filter(
    ([member, { author }]) =>
      author !== member && staying.has(member) && canSetNickname(roster, self, ownerHex, member),
  );
  return [
    ...running.map(([member, { ms, until }]) => buildTimeoutRumor(self, member, until, ms, authority)),
    ...named.map(([member, { ms, nick }]) => buildNicknameRumor(self, member, nick, ms, authority)),
  ];
}

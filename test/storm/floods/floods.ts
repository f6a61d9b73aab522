// What anybody with an invite link can send without end. Each of these makes a list longer on somebody else's page.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { TYPING_KIND } from '#src/core/nostr/kinds.ts';
import {
  applicationRecordId,
  buildApplyRumor,
  giftWrapApplyPayload,
} from '#src/community/admin/apply/apply-records.ts';
import { buildPresenceRumor, presenceStreamKey } from '#src/community/admin/presence/presence-message.ts';
import { dialogIdOf, MAX_DIALOG_MESSAGES } from '#src/community/features/dialogs/dialog-entries.ts';
import { wrapReport } from '#src/community/moderation/reports/seal-report.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { wrapSealFor } from '#src/community/protocol/invites/direct-invite.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';
import { ephemeralWrap, giftWrapSeal, sealRumor } from '#src/dm/protocol/gift-wrap.ts';
import { PRIVATE_MESSAGE_KIND } from '#src/dm/protocol/kinds.ts';
import { buildDmRumor } from '#src/dm/protocol/rumor.ts';
import { applyKey } from '../../network/seed-community.ts';
import { type Attacker, channelHexOf, type Name, nameOf } from '../locked-out/attacker.ts';
import { inviteInto } from '../locked-out/attacks/keys.ts';
import { signal } from '../locked-out/attacks/people.ts';
import { inTurn, latest } from '../locked-out/attacks/targets.ts';

interface Flood {
  readonly perSecond: number;
  readonly make: (he: Attacker, turn: number) => Promise<NostrEvent>;
}

/** What the seeded application form requires. */
const POW_BITS = 14;
const NOISE = 'Cheap masts, only today';

export function writeApplication(by: Name, answer: string): Promise<NostrEvent> {
  const payload = { answers: { height: answer }, lang: 'en', descriptor: '' };
  const rumor = buildApplyRumor(by.pubkey, applicationRecordId(bytesToHex(randomKey32())), payload);
  return giftWrapApplyPayload(rumor, applyKey().pk, by.signer, POW_BITS);
}

export function writeReport(he: Attacker, by: Name, comment: string): Promise<NostrEvent> {
  const [{ author: pubkey, rumorId: eventId }] = latest(he, 1) as [Attacker['chat'][number]];
  return wrapReport({ target: { pubkey, eventId }, reason: 'spam', comment }, he.community.controlPk!, by);
}

export function writeDialog(he: Attacker, by: Name, title: string, size: number): Promise<NostrEvent> {
  const salt = bytesToHex(randomKey32());
  const messages = latest(he, size).map(({ rumorId }) => ({ id: rumorId, source: channelHexOf('chat') }));
  const dialog = { id: dialogIdOf(by.pubkey, salt), salt, title, messages, topicIds: [], tags: ['masts'] };
  return he.share(APP_DATA.dialogs, { type: 'dialog', dialog }, { by });
}

const sealFor = (to: Pubkey, kind: number, content = '', by = nameOf()): Promise<NostrEvent> =>
  sealRumor(buildDmRumor({ kind, content, tags: [['p', to]], pubkey: by.pubkey }), to, by.signer);

/** In turn somebody who has joined and somebody who hasn't. */
const anybody = ({ strangers }: Attacker, turn: number): Name => (turn % 2 ? nameOf() : inTurn(strangers, turn / 2));

/** Signals into a call come from `spoilCall`. `readers` receive direct messages, and `invited` invites. */
export const floodsFor = (readers: readonly Pubkey[], invited: readonly Pubkey[]): Readonly<Record<string, Flood>> => ({
  applications: { perSecond: 1, make: () => writeApplication(nameOf(), NOISE) },
  'direct messages': {
    perSecond: 20,
    make: async (_, turn) => {
      const to = inTurn(readers, turn);
      return giftWrapSeal(await sealFor(to, PRIVATE_MESSAGE_KIND, NOISE), to);
    },
  },
  'private signals': {
    perSecond: 20,
    make: async (_, turn) => {
      const to = inTurn(readers, turn);
      return ephemeralWrap(await sealFor(to, TYPING_KIND), to);
    },
  },
  dialogs: {
    perSecond: 2,
    make: (he, turn) => writeDialog(he, inTurn(he.strangers, turn), `${NOISE} ${turn}`, MAX_DIALOG_MESSAGES),
  },
  reports: { perSecond: 5, make: (he, turn) => writeReport(he, anybody(he, turn), `${NOISE}. `.repeat(100)) },
  'typing signals': {
    perSecond: 40,
    make: (he, turn) => signal(he, anybody(he, turn), 'chat', TYPING_KIND),
  },
  'presence signals': {
    perSecond: 40,
    make: (he, turn) => {
      const by = anybody(he, turn);
      const message = { session: crypto.randomUUID(), state: 'online' } as const;
      const rumor = buildPresenceRumor(he.community.idHex, message, by.pubkey, Date.now());
      return he.wrap(rumor, presenceStreamKey(he.community), by, { ephemeral: true });
    },
  },
  invites: {
    perSecond: 4,
    make: async ({ community }, turn) => {
      const to = inTurn(invited, turn);
      if (turn % 4 === 0) return inviteInto({ ...community, root: randomKey32() }, nameOf(), to);
      // Looks like an invite until it is decrypted.
      return wrapSealFor(await sealFor(to, PRIVATE_MESSAGE_KIND), to, { kind: DIRECT_INVITE_KIND });
    },
  },
});

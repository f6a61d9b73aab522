// The signals by which two devices set up a call: small private messages that relays forward without storing them.
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { normalizeBrokerUrl } from '#src/core/voice/brokers.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { DM_CALL_KIND, RING_MS } from '#src/dm/calls/call-notification.ts';
import type { Dm17RumorRow } from '#src/dm/types.ts';
import type { BrokerOrigin, DmCallTarget } from '../types.ts';
import { deriveDmCallKeys } from './dm-call-keys.ts';

const CLOCK_TOLERANCE_MS = 60_000;
const MAX_BROKER_LENGTH = 512;

const ANSWERS = ['answer', 'decline', 'end', 'ringing', 'busy'] as const;

interface SignalOfCall {
  readonly callId: Hex64;
  readonly author: Pubkey;
  /** The other person, even if another device of this account is the author. */
  readonly peer: Pubkey;
  readonly createdAtMs: number;
}

export interface DmCallOffer extends SignalOfCall {
  readonly phase: 'offer';
  readonly secretHex: Hex64;
  readonly broker: BrokerOrigin;
}

interface DmCallAnswer extends SignalOfCall {
  readonly phase: (typeof ANSWERS)[number];
}

export type DmCallSignal = DmCallOffer | DmCallAnswer;

/** The content of a signal without its recipient. */
export type DmCallWords =
  | { readonly phase: DmCallAnswer['phase']; readonly callId: Hex64 }
  | ({ readonly phase: 'offer' } & Omit<DmCallTarget, 'peer'>);

export const signalTags = (words: DmCallWords, peer: Pubkey): string[][] => [
  ['p', peer],
  ['call', words.callId],
  ...(words.phase === 'offer'
    ? [
        ['secret', words.secretHex],
        ['broker', words.broker],
      ]
    : []),
];

export function parseDmCallSignal({
  author,
  content,
  createdAt,
  kind,
  peers,
  tags,
}: Dm17RumorRow): DmCallSignal | undefined {
  const valueOf = (name: string) => tags.find((tag) => tag[0] === name)?.[1];
  const callId = valueOf('call');
  const [peer] = peers;
  if (kind !== DM_CALL_KIND || peers.length !== 1 || !peer || !isHex64(callId)) return undefined;
  const call = { author, peer, createdAtMs: createdAt * 1000 };
  if (content === 'offer') return openOffer(callId, valueOf('secret'), valueOf('broker'), call);
  const phase = ANSWERS.find((each) => each === content);
  return phase && { ...call, phase, callId };
}

/** `undefined` unless the secret belongs to the room that the offer names. */
export function openOffer(
  callId: Hex64,
  secretHex: string | undefined,
  brokerUrl: string | undefined,
  call: Omit<SignalOfCall, 'callId'>,
): DmCallOffer | undefined {
  if (!isHex64(secretHex) || !brokerUrl || brokerUrl.length > MAX_BROKER_LENGTH) return undefined;
  const broker = normalizeBrokerUrl(brokerUrl);
  if (!broker || deriveDmCallKeys(secretHex).room.pk !== callId) return undefined;
  return { ...call, phase: 'offer', callId, secretHex, broker };
}

export const isFreshOffer = ({ createdAtMs }: Pick<DmCallOffer, 'createdAtMs'>, nowMs: number): boolean =>
  createdAtMs - nowMs <= CLOCK_TOLERANCE_MS && nowMs - createdAtMs <= RING_MS;

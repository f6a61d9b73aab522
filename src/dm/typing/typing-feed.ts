// Typing signals in private conversations. Relays forward them without storing them.
import { nowMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { TYPING_KIND } from '#src/core/nostr/kinds.ts';
import { signalSigner } from '#src/accounts/signers/signal-signer.ts';
import { TypingLog } from '#src/chat/typing/typing-log.ts';
import { isFreshSignal, type TypingSignal } from '#src/chat/typing/typing-rules.ts';
import { isWithinClockWindow } from '#src/community/sync/wire/watch-group-wraps.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { mayDecryptQuietly } from '../inbox/take-dms.ts';
import { ephemeralWrap, sealRumor } from '../protocol/gift-wrap.ts';
import { buildDmRumor } from '../protocol/rumor.ts';
import type { Dm17Context, Dm17RumorRow, DmConversationKey } from '../types.ts';
import { openEphemeralWrap, subscribeEphemeralInbox } from '../inbox/ephemeral-inbox.ts';

const RELAY_TIMEOUT_MS = 6_000;

/** Calls back with the others who are typing in the conversation, whenever that changes. */
export function watchDmTypers(
  context: Dm17Context,
  conversation: DmConversationKey,
  onChange: (signals: readonly TypingSignal[]) => void,
): Release {
  const { nostr, relays, self, signer } = context;
  const log = new TypingLog(onChange);
  let isStopped = false;
  const onWrap = async (wrap: NostrEvent, isStored: boolean) => {
    // The signer is only used if it doesn't prompt the user: the signal would be outdated before they answered.
    const row = mayDecryptQuietly(context) ? await openEphemeralWrap(wrap, signer, self) : undefined;
    const signal = row && typingSignalOf(row, conversation, nowMs());
    if (!signal || isStopped || signal.pubkey === self) return;
    if (!isStored || isFreshSignal(signal.date, nowMs())) log.add(signal);
  };
  const releases = relays.map((relay) =>
    subscribeEphemeralInbox(nostr, relay, self, (wrap, isStored) => void onWrap(wrap, isStored).catch(() => {})),
  );
  return () => {
    isStopped = true;
    log.close();
    for (const release of releases) release();
  };
}

/** Undefined for a signal of another conversation or with an outdated date. */
function typingSignalOf(
  { author, createdAt, kind, peers }: Dm17RumorRow,
  conversation: DmConversationKey,
  now: number,
): TypingSignal | undefined {
  const date = createdAt * 1000;
  const isHere = kind === TYPING_KIND && joinPeerKey(peers) === conversation;
  return isHere && isWithinClockWindow(date, now) ? { pubkey: author, date } : undefined;
}

/** Resolves when all relays have answered, whatever the result. */
export async function sendDmTypingSignal(
  { method, nostr, relays, self, signer }: Dm17Context,
  peer: Pubkey,
  inbox: readonly RelayUrl[],
): Promise<void> {
  const rumor = buildDmRumor({ kind: TYPING_KIND, content: '', tags: [['p', peer]], pubkey: self });
  const wrap = await ephemeralWrap(await sealRumor(rumor, peer, signalSigner({ method, signer })), peer);
  const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
  const targets = [...new Set([...inbox, ...relays])];
  await Promise.allSettled(targets.map(async (relay) => nostr.relay(relay).event(wrap, { signal })));
}

// What happens between two people who call each other, and between the devices of one person. Nothing here draws, and
// signals come and go through the `DirectCallWorld`.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowMs, steadyMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import type { ActiveCall, BrokerOrigin, DmCallTarget } from '../types.ts';
import type { SignalReach } from './call-post.ts';
import { isFreshOffer, RING_MS, type DmCallOffer, type DmCallSignal, type DmCallWords } from './call-signals.ts';
import { newDmCallSecret } from './dm-call-keys.ts';
import type { OwnCalls } from './own-calls.ts';

export type DirectCallNotice =
  | 'already in a call'
  | 'no voice server'
  | 'not delivered'
  | 'no answer'
  /** No device of theirs has said that it rings. */
  | 'never rang'
  | 'busy'
  | 'declined'
  | 'missed'
  | 'missed in a direct call'
  | 'missed in another call';

export interface DirectCallWorld {
  readonly self: Pubkey;
  /** Calls of strangers don't ring. Undefined until the device has read whom the account knows. */
  readonly isKnown: ((caller: Pubkey) => boolean) | undefined;
  /** Nobody is asked to approve what a device says by itself. */
  readonly mayReplyQuietly: boolean;
  /** Resolves to whether a relay has taken it. Never fails. */
  readonly send: (words: DmCallWords, peer: Pubkey, reach?: SignalReach) => Promise<boolean>;
  /** Never fails. */
  readonly findBroker: (callId: Hex64) => Promise<BrokerOrigin | undefined>;
  readonly join: (target: DmCallTarget) => void;
  readonly leave: () => void;
  readonly tell: (notice: DirectCallNotice) => void;
  /** The calls that this tab has placed: their copies for the other devices come back to it. */
  readonly ownCalls: OwnCalls;
}

export interface DirectCallState {
  /** The call that rings here. */
  readonly incoming?: DmCallOffer | undefined;
  /** Whom this device is calling. */
  readonly outgoingPeer?: Pubkey | undefined;
  /** It is ringing there, as far as anybody knows. */
  readonly isAwaited?: boolean;
}

interface OutgoingCall {
  readonly callId: Hex64;
  readonly peer: Pubkey;
  isSent: boolean;
  isAnswered: boolean;
  /** A device of theirs has heard of it. */
  isReached: boolean;
  /** Theirs, when both have called at once and this one counts. */
  crossing?: DmCallOffer | undefined;
  noAnswer?: Timer;
  collision?: Timer | undefined;
}
type Timer = ReturnType<typeof setTimeout>;

/** So long somebody whose call counts waits for a sign of the other, before taking the other's call. */
const COLLISION_MS = 15_000;
const QUIET_GAP_MS = 3_000;
const MAX_KNOWN = 256;

const NOBODY: DirectCallState = {};

export class DirectCalls {
  #world: DirectCallWorld;
  readonly #changes = new Listeners();
  #state = NOBODY;
  #active: ActiveCall | undefined;
  #outgoing: OutgoingCall | undefined;
  #expiry: Timer | undefined;
  /** The newest call that another device of this account has placed. */
  #elsewhere: DmCallOffer | undefined;
  /** From somebody whom the account may get to know while it rings: the device still reads, or a message is under way. */
  #early: DmCallOffer | undefined;
  /** Calls that were answered, declined or ended. Their offer can come after that. */
  readonly #settled = new BoundedSet<Hex64>(MAX_KNOWN);
  readonly #replies = new QuietReplies();
  readonly #hushes = new QuietReplies();

  constructor(world: DirectCallWorld) {
    this.#world = world;
  }

  readonly state = (): DirectCallState => this.#state;
  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  follow(world: DirectCallWorld): void {
    this.#world = world;
    const early = this.#early;
    if (!early || !world.isKnown?.(early.author)) return;
    this.#early = undefined;
    this.#hearOffer(early);
  }

  /** For the account's end on this device. */
  close(): void {
    this.#clearIncoming();
    this.#clearOutgoing();
  }

  readonly startCall = async (peer: Pubkey): Promise<void> => {
    if (this.#state.incoming?.author === peer) return this.accept();
    if (this.#active) return this.#world.tell('already in a call');
    if (this.#outgoing) return;
    const { callId, secretHex } = newDmCallSecret();
    const call: OutgoingCall = { callId, peer, isSent: false, isAnswered: false, isReached: false };
    this.#outgoing = call;
    this.#world.ownCalls.add(callId);
    this.#change({ outgoingPeer: peer });
    // Meanwhile a call of theirs may have taken its place.
    const isCurrent = () => this.#outgoing === call;
    if (this.#early?.author === peer) this.#hearOffer(this.#early);

    const broker = await this.#world.findBroker(callId);
    if (!isCurrent()) return;
    if (!broker) return this.#fail(call, 'no voice server');
    const isStillTrue = () => isCurrent() && !call.isAnswered;
    const isSent = await this.#world.send({ phase: 'offer', callId, secretHex, broker }, peer, { isStillTrue });
    if (!isCurrent()) {
      if (isSent) this.#say('end', call);
      return;
    }
    if (!isSent) return this.#fail(call, 'not delivered');
    call.isSent = true;
    this.#awaitCollision(call);
    this.#join({ peer, callId, secretHex, broker });
    if (call.isAnswered) return;
    this.#change({ isAwaited: true });
    call.noAnswer = setTimeout(() => this.#hangUp(call, call.isReached ? 'no answer' : 'never rang'), RING_MS);
  };

  readonly accept = (): void => {
    const { incoming } = this.#state;
    this.#clearIncoming();
    if (incoming) this.#take(incoming);
  };

  readonly decline = (): void => {
    const { incoming } = this.#state;
    this.#clearIncoming();
    if (!incoming) return;
    this.#settled.add(incoming.callId);
    this.#say('decline', incoming);
  };

  /** What the phone's notification has shown already. */
  showRing(offer: DmCallOffer): void {
    if (isFreshOffer(offer, nowMs()) && !this.#active && this.#state.incoming?.callId !== offer.callId)
      this.#ring(offer);
  }

  /** Answered on the phone's lock screen. */
  takeRing(offer: DmCallOffer): void {
    if (this.#active) return;
    this.#clearIncoming();
    this.#clearOutgoing();
    this.#take(offer);
  }

  /** However a call between two people has ended here, the other one hears of it. Resolves when that has left. */
  async callChanged(active: ActiveCall | undefined): Promise<void> {
    const before = this.#active?.dm;
    this.#active = active;
    if (!before || before.callId === active?.dm?.callId) return;
    if (this.#outgoing?.callId === before.callId) this.#clearOutgoing();
    this.#settled.add(before.callId);
    await this.#world.send({ phase: 'end', callId: before.callId }, before.peer);
  }

  /** Whoever comes into the room has answered, also when the signal of it was lost. */
  roomChanged(people: readonly Pubkey[]): void {
    if (this.#outgoing && people.includes(this.#outgoing.peer)) this.#answered(this.#outgoing);
  }

  hear(signal: DmCallSignal): void {
    if (signal.author === this.#world.self) this.#hearOwnDevice(signal);
    else if (signal.phase === 'offer') this.#hearOffer(signal);
    else this.#hearPeer(signal);
  }

  #hearOwnDevice(signal: DmCallSignal): void {
    const { callId, peer, phase } = signal;
    const isOwn = this.#world.ownCalls.has(callId);
    if (phase === 'offer' && !isOwn && isFreshOffer(signal, nowMs())) {
      this.#elsewhere = signal;
      if (this.#state.incoming?.author === peer) this.#clearIncoming();
    } else if (phase === 'end' && this.#elsewhere?.callId === callId) {
      this.#elsewhere = undefined;
    } else if (phase === 'answer' || phase === 'decline') {
      this.#settled.add(callId);
      if (this.#state.incoming?.callId === callId) this.#clearIncoming();
    }
  }

  #hearOffer(offer: DmCallOffer): void {
    const { author: caller, callId } = offer;
    const world = this.#world;
    const isKnownCall = this.#settled.has(callId) || this.#state.incoming?.callId === callId;
    if (isKnownCall || !isFreshOffer(offer, nowMs())) return;
    const outgoing = this.#outgoing?.peer === caller ? this.#outgoing : undefined;
    if (outgoing && !outgoing.isAnswered) return this.#cross(outgoing, offer);
    if (outgoing || this.#active?.dm?.peer === caller) return this.#hushOtherDevices(offer);
    const isCalledElsewhere = this.#elsewhere?.peer === caller && nowMs() - this.#elsewhere.createdAtMs <= RING_MS;
    const isKnown = world.isKnown?.(caller) ?? false;
    if (!isKnown) this.#early = offer;
    if (isCalledElsewhere || !isKnown) return;
    if (!this.#active) {
      this.#ring(offer);
      return this.#reply('ringing', offer);
    }
    this.#settled.add(callId);
    if (this.#active.dm) this.#reply('busy', offer);
    world.tell(this.#active.dm ? 'missed in a direct call' : 'missed in another call');
  }

  /** Two who call each other get one call: that of the lower key. Both see the same without asking. */
  #cross(outgoing: OutgoingCall, offer: DmCallOffer): void {
    if (this.#world.self < offer.author) {
      this.#hushOtherDevices(offer);
      outgoing.crossing ??= offer;
      this.#awaitCollision(outgoing);
    } else {
      this.#clearOutgoing();
      this.#take(offer);
    }
  }

  /** The other's device may not have heard of the call that counts. */
  #awaitCollision(call: OutgoingCall): void {
    if (!call.isSent || !call.crossing || call.collision || call.isReached) return;
    call.collision = setTimeout(() => this.#takeCrossing(call), COLLISION_MS);
  }

  #takeCrossing({ crossing }: OutgoingCall): boolean {
    if (!crossing || !isFreshOffer(crossing, nowMs())) return false;
    this.#clearOutgoing();
    this.#take(crossing);
    return true;
  }

  #hearPeer({ author, callId, phase }: DmCallSignal): void {
    if (phase === 'end') return this.#hearEnd(author, callId);
    const call = this.#outgoing;
    if (call?.callId !== callId || call.peer !== author) return;
    if (phase === 'answer') return this.#answered(call);
    if (phase === 'ringing') return this.#reached(call);
    // One of their devices can refuse what another has taken.
    if (!call.isAnswered) this.#hangUp(call, phase === 'busy' ? 'busy' : 'declined');
  }

  #hearEnd(author: Pubkey, callId: Hex64): void {
    this.#settled.add(callId);
    const { incoming } = this.#state;
    const call = this.#outgoing;
    if (call?.crossing?.callId === callId && call.peer === author) {
      clearTimeout(call.collision);
      call.collision = call.crossing = undefined;
    }
    if (incoming?.callId === callId && incoming.author === author) {
      this.#clearIncoming();
      this.#world.tell('missed');
    }
    const active = this.#active?.dm;
    if (active?.callId !== callId || active.peer !== author) return;
    this.#clearOutgoing();
    this.#world.leave();
  }

  #reached(call: OutgoingCall): void {
    call.isReached = true;
    clearTimeout(call.collision);
  }

  #answered(call: OutgoingCall): void {
    if (call.isAnswered) return;
    this.#reached(call);
    call.isAnswered = true;
    clearTimeout(call.noAnswer);
    this.#change({ isAwaited: false });
  }

  #ring(offer: DmCallOffer): void {
    clearTimeout(this.#expiry);
    const miss = () => {
      this.#clearIncoming();
      this.#world.tell('missed');
    };
    this.#expiry = setTimeout(miss, Math.max(0, offer.createdAtMs + RING_MS - nowMs()));
    this.#change({ incoming: offer });
  }

  #take({ broker, callId, peer, secretHex }: DmCallOffer): void {
    this.#settled.add(callId);
    this.#say('answer', { callId, peer });
    this.#join({ peer, callId, secretHex, broker });
  }

  /** Noted at once: the page tells of it only after it has drawn. */
  #join(target: DmCallTarget): void {
    const { broker, callId, peer } = target;
    void this.callChanged({ relayUrl: broker, groupId: callId, dm: target, dmPeer: peer });
    this.#world.join(target);
  }

  #fail(call: OutgoingCall, notice: DirectCallNotice): void {
    if (this.#takeCrossing(call)) return;
    this.#clearOutgoing();
    this.#world.tell(notice);
  }

  #hangUp({ callId }: OutgoingCall, notice: DirectCallNotice): void {
    this.#clearOutgoing();
    if (this.#active?.dm?.callId === callId) this.#world.leave();
    this.#world.tell(notice);
  }

  #say(phase: 'answer' | 'decline' | 'end', { callId, peer }: Pick<DmCallTarget, 'callId' | 'peer'>): void {
    void this.#world.send({ phase, callId }, peer);
  }

  #reply(phase: 'ringing' | 'busy', { author, callId }: DmCallOffer): void {
    if (this.#world.mayReplyQuietly && this.#replies.isDue(callId, author))
      void this.#world.send({ phase, callId }, author);
  }

  /** This device deals with the call, so the account's others need not ring for it. */
  #hushOtherDevices({ author, callId }: DmCallOffer): void {
    if (this.#world.mayReplyQuietly && this.#hushes.isDue(callId, author))
      void this.#world.send({ phase: 'answer', callId }, author, { onlyOwnDevices: true });
  }

  #clearIncoming(): void {
    clearTimeout(this.#expiry);
    if (this.#state.incoming) this.#change({ incoming: undefined });
  }

  #clearOutgoing(): void {
    clearTimeout(this.#outgoing?.noAnswer);
    clearTimeout(this.#outgoing?.collision);
    this.#outgoing = undefined;
    if (this.#state.outgoingPeer) this.#change({ outgoingPeer: undefined, isAwaited: false });
  }

  #change(changes: DirectCallState): void {
    this.#state = { ...this.#state, ...changes };
    this.#changes.notify();
  }
}

/** One for each call, and not many to one person. */
class QuietReplies {
  readonly #calls = new BoundedSet<Hex64>(MAX_KNOWN);
  readonly #lastMs = new BoundedMap<Pubkey, number>(MAX_KNOWN);

  isDue(callId: Hex64, peer: Pubkey): boolean {
    const lastMs = this.#lastMs.get(peer) ?? -Infinity;
    if (this.#calls.has(callId) || steadyMs() - lastMs < QUIET_GAP_MS) return false;
    this.#calls.add(callId);
    this.#lastMs.renew(peer, steadyMs());
    return true;
  }
}

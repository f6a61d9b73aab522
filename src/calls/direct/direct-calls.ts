// The logic of direct calls, between two people and between the devices of one person. It renders nothing; signals are
// exchanged through `DirectCallWorld`.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowMs, steadyMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { RING_MS } from '#src/dm/calls/call-notification.ts';
import type { ActiveCall, BrokerOrigin, DmCallTarget } from '../types.ts';
import type { SignalReach } from './call-post.ts';
import { isFreshOffer, type DmCallOffer, type DmCallSignal, type DmCallWords } from './call-signals.ts';
import { newDmCallSecret } from './dm-call-keys.ts';
import { InsistentCallers } from './insistent-callers.ts';
import type { OwnCalls } from './own-calls.ts';

export type DirectCallNotice =
  | 'already in a call'
  | 'no voice server'
  | 'not delivered'
  | 'no answer'
  /** None of their devices has reported that it is ringing. */
  | 'never rang'
  | 'busy'
  | 'declined'
  | 'missed'
  | 'missed in a direct call'
  | 'missed in another call';

export interface DirectCallWorld {
  readonly self: Pubkey;
  /** Only calls from known people ring. Undefined until the device has loaded whom the account knows. */
  readonly isKnown: ((caller: Pubkey) => boolean) | undefined;
  /** Whether automatic signals can be signed without asking the user. */
  readonly mayReplyQuietly: boolean;
  /** Resolves to whether a relay has accepted the signal. Never rejects. */
  readonly send: (words: DmCallWords, peer: Pubkey, reach?: SignalReach) => Promise<boolean>;
  /** Never rejects. */
  readonly findBroker: (callId: Hex64) => Promise<BrokerOrigin | undefined>;
  readonly join: (target: DmCallTarget) => void;
  readonly leave: () => void;
  readonly notify: (notice: DirectCallNotice) => void;
  /** This page handles the call, so the service worker needn't notify of it. */
  readonly noteHandled: (callId: Hex64) => void;
  /** The calls that this tab has started, because it also receives its own copies for the other devices. */
  readonly ownCalls: OwnCalls;
}

export interface DirectCallState {
  /** The incoming call that is ringing. */
  readonly incoming?: DmCallOffer | undefined;
  /** The person being called from this device. */
  readonly outgoingPeer?: Pubkey | undefined;
  /** The other person's device is presumably ringing. */
  readonly isAwaited?: boolean;
}

interface OutgoingCall {
  readonly callId: Hex64;
  readonly peer: Pubkey;
  isSent: boolean;
  isAnswered: boolean;
  /** One of their devices has received the offer. */
  isReached: boolean;
  /** The other person's offer, if both have called at the same time and this device's call takes precedence. */
  crossing?: DmCallOffer | undefined;
  noAnswer?: Timer;
  collision?: Timer | undefined;
}
type Timer = ReturnType<typeof setTimeout>;

/**
 * If both call each other: how long the caller with precedence waits for a response before accepting the other's call.
 */
const COLLISION_MS = 15_000;
const QUIET_GAP_MS = 3_000;
/** The pause before a waiting call rings, so that a double-click on the previous call's buttons doesn't hit it. */
const NEXT_RING_MS = 1_000;
const MAX_KNOWN = 256;

const NOBODY: DirectCallState = {};

export class DirectCalls {
  #world: DirectCallWorld;
  readonly #changes = new Listeners();
  #state = NOBODY;
  #active: ActiveCall | undefined;
  #outgoing: OutgoingCall | undefined;
  #expiry: Timer | undefined;
  /** The latest call that another device of this account has started. */
  #elsewhere: DmCallOffer | undefined;
  /**
   * Offers by people who aren't known yet but may be soon, by caller: contacts are still loading, or a message is on its
   * way.
   */
  readonly #early = new BoundedMap<Pubkey, DmCallOffer>(MAX_KNOWN);
  /** Offers that came while another call was ringing, by caller. */
  readonly #waiting = new Map<Pubkey, DmCallOffer>();
  #nextRing: Timer | undefined;
  readonly #insistent = new InsistentCallers();
  /** Calls that were answered, declined or ended. Their offers may still arrive later. */
  readonly #settled = new BoundedSet<Hex64>(MAX_KNOWN);
  /** Someone who waits while another call is ringing can get both. */
  readonly #replies = { ringing: new QuietReplies(), busy: new QuietReplies() };
  readonly #hushes = new QuietReplies();

  constructor(world: DirectCallWorld) {
    this.#world = world;
  }

  readonly state = (): DirectCallState => this.#state;
  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  follow(world: DirectCallWorld): void {
    this.#world = world;
    for (const [caller, offer] of this.#early) {
      const isKnown = world.isKnown?.(caller) ?? false;
      if (isKnown || !isFreshOffer(offer, nowMs())) this.#early.delete(caller);
      if (isKnown) this.#hearOffer(offer);
    }
  }

  /** Call this when the account leaves this device. */
  close(): void {
    this.#waiting.clear();
    this.#clearIncoming();
    this.#clearOutgoing();
  }

  readonly startCall = async (peer: Pubkey): Promise<void> => {
    if (this.#state.incoming?.author === peer) return this.accept();
    if (this.#active) return this.#world.notify('already in a call');
    if (this.#outgoing) return;
    const { callId, secretHex } = newDmCallSecret();
    const call: OutgoingCall = { callId, peer, isSent: false, isAnswered: false, isReached: false };
    this.#outgoing = call;
    this.#world.ownCalls.add(callId);
    this.#change({ outgoingPeer: peer });
    // An incoming call by the same person may have replaced this one meanwhile.
    const isCurrent = () => this.#outgoing === call;
    const early = this.#early.get(peer);
    if (early) this.#hearOffer(early);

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
    if (!incoming) return;
    this.#insistent.forget(incoming.author);
    this.#take(incoming);
  };

  readonly decline = (): void => {
    const { incoming } = this.#state;
    this.#clearIncoming();
    if (!incoming) return;
    this.#noteDecline(incoming);
    this.#say('decline', incoming);
  };

  /** For a call that the phone's notification has already shown. */
  showRing(offer: DmCallOffer): void {
    if (isFreshOffer(offer, nowMs()) && !this.#active && this.#state.incoming?.callId !== offer.callId)
      this.#ringInTurn(offer);
  }

  /** For a call that was answered on the phone's lock screen. */
  takeRing(offer: DmCallOffer): void {
    if (this.#active) return;
    const { incoming } = this.#state;
    if (incoming && incoming.callId !== offer.callId) this.#waiting.set(incoming.author, incoming);
    this.#clearIncoming();
    this.#clearOutgoing();
    this.#take(offer);
  }

  /** Informs the other person however a call has ended. Resolves when the signal has been sent. */
  async callChanged(active: ActiveCall | undefined): Promise<void> {
    const before = this.#active?.dm;
    this.#active = active;
    if (!before || before.callId === active?.dm?.callId) return;
    if (this.#outgoing?.callId === before.callId) this.#clearOutgoing();
    this.#settled.add(before.callId);
    await this.#world.send({ phase: 'end', callId: before.callId }, before.peer);
  }

  /** Joining the room counts as answering, even if the signal was lost. */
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
      if (phase === 'decline') this.#noteDecline(signal);
      this.#settled.add(callId);
      if (this.#state.incoming?.callId === callId) this.#clearIncoming();
    }
  }

  #hearOffer(offer: DmCallOffer): void {
    const { author: caller, callId } = offer;
    const world = this.#world;
    const isKnownCall = this.#settled.has(callId) || this.#state.incoming?.callId === callId;
    if (isKnownCall || !isFreshOffer(offer, nowMs())) return;
    const isKnown = world.isKnown?.(caller) ?? false;
    if (isKnown) world.noteHandled(callId);
    const outgoing = this.#outgoing?.peer === caller ? this.#outgoing : undefined;
    if (outgoing && !outgoing.isAnswered) return this.#cross(outgoing, offer);
    if (outgoing || this.#active?.dm?.peer === caller) return this.#hushOtherDevices(offer);
    const isCalledElsewhere = this.#elsewhere?.peer === caller && nowMs() - this.#elsewhere.createdAtMs <= RING_MS;
    if (!isKnown) this.#early.renew(caller, offer);
    if (isCalledElsewhere || !isKnown) return;
    if (!this.#active && !this.#insistent.has(caller)) {
      this.#ringInTurn(offer);
      return this.#reply('ringing', offer);
    }
    this.#settled.add(callId);
    if (this.#active?.dm) this.#reply('busy', offer);
    this.#miss(
      caller,
      !this.#active ? 'missed' : this.#active.dm ? 'missed in a direct call' : 'missed in another call',
    );
  }

  #noteDecline({ callId, peer }: Pick<DmCallSignal, 'callId' | 'peer'>): void {
    // The device that declines also receives its own signal.
    if (!this.#settled.has(callId)) this.#insistent.note(peer, 'declined');
    this.#settled.add(callId);
  }

  /** Reports a call that the caller ended or that couldn't ring. */
  #miss(caller: Pubkey, notice: DirectCallNotice): void {
    if (!this.#insistent.has(caller)) this.#insistent.note(caller, 'ended');
    else if (!this.#insistent.isReportDue(caller)) return;
    this.#world.notify(notice);
  }

  /** A call waits while that of somebody else is ringing, because the dialog must not change as the user reaches for it. */
  #ringInTurn(heard: DmCallOffer): void {
    const { author, callId } = heard;
    // Otherwise, a call that is dated ahead would ring longer than others.
    const offer = { ...heard, createdAtMs: Math.min(heard.createdAtMs, nowMs()) };
    const { incoming } = this.#state;
    const isNext = !incoming || incoming.author === author;
    const former = isNext ? incoming : this.#waiting.get(author);
    if (former && former.callId !== callId) this.#insistent.note(author, 'ended');
    if (isNext) this.#ring(offer);
    else this.#waiting.set(author, offer);
  }

  #ringNext(): void {
    const offers = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const offer of offers) {
      if (isFreshOffer(offer, nowMs())) this.#hearOffer(offer);
      else if (!this.#settled.has(offer.callId)) this.#world.notify('missed');
    }
  }

  /**
   * If two people call each other, the call of the one with the lower public key counts. Both devices reach this
   * decision independently.
   */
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

  /** The other device may not have received the call that takes precedence. */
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
    // Ignored if the call was answered on another of their devices.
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
    const isWaiting = this.#waiting.get(author)?.callId === callId;
    const isRinging = incoming?.callId === callId && incoming.author === author;
    if (isWaiting) this.#waiting.delete(author);
    if (isRinging) this.#clearIncoming();
    if (isWaiting || isRinging) this.#miss(author, 'missed');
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
      this.#world.notify('missed');
    };
    this.#expiry = setTimeout(miss, Math.max(0, offer.createdAtMs + RING_MS - nowMs()));
    this.#change({ incoming: offer });
  }

  #take({ broker, callId, peer, secretHex }: DmCallOffer): void {
    this.#settled.add(callId);
    this.#say('answer', { callId, peer });
    this.#join({ peer, callId, secretHex, broker });
  }

  /** Recorded immediately, because the page reports the change only after rendering. */
  #join(target: DmCallTarget): void {
    const { broker, callId, peer } = target;
    void this.callChanged({ relayUrl: broker, groupId: callId, dm: target, dmPeer: peer });
    this.#world.join(target);
  }

  #fail(call: OutgoingCall, notice: DirectCallNotice): void {
    if (this.#takeCrossing(call)) return;
    this.#clearOutgoing();
    this.#world.notify(notice);
  }

  #hangUp({ callId }: OutgoingCall, notice: DirectCallNotice): void {
    this.#clearOutgoing();
    if (this.#active?.dm?.callId === callId) this.#world.leave();
    this.#world.notify(notice);
  }

  #say(phase: 'answer' | 'decline' | 'end', { callId, peer }: Pick<DmCallTarget, 'callId' | 'peer'>): void {
    void this.#world.send({ phase, callId }, peer);
  }

  #reply(phase: 'ringing' | 'busy', { author, callId }: DmCallOffer): void {
    if (this.#world.mayReplyQuietly && this.#replies[phase].isDue(callId, author))
      void this.#world.send({ phase, callId }, author);
  }

  /** This device handles the call, so the account's other devices can stop ringing. */
  #hushOtherDevices({ author, callId }: DmCallOffer): void {
    if (this.#world.mayReplyQuietly && this.#hushes.isDue(callId, author))
      void this.#world.send({ phase: 'answer', callId }, author, { onlyOwnDevices: true });
  }

  #clearIncoming(): void {
    clearTimeout(this.#expiry);
    if (this.#state.incoming) this.#change({ incoming: undefined });
    clearTimeout(this.#nextRing);
    if (this.#waiting.size > 0) this.#nextRing = setTimeout(() => this.#ringNext(), NEXT_RING_MS);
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

/** Limits automatic replies: one per call, with a minimum pause per person. */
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

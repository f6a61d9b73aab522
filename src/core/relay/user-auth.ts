import { steadyMs, nowSeconds, sleep } from '../clock.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { Signer } from '../contracts/signer.ts';
import { syncLog } from '../debug/sync-log.ts';
import { streamAuthTemplate } from './stream-auth.ts';

/** The account that logs in to relays. */
export interface AuthAccount {
  readonly pubkey: string;
  /** Used for relay logins only, so don't wrap it with proof of work, the decrypt cache or nudges. */
  readonly signer: Pick<Signer, 'signEvent'>;
  /** The key is on this device, so signing doesn't involve the user. */
  readonly isLocalKey: boolean;
}

interface RelayLogins {
  answer?: { readonly challenge: string; readonly event: NostrEvent };
  inProgress?: Promise<NostrEvent>;
  /** Increases with each login that begins, so that a delayed one can tell whether it is still the latest. */
  begun: number;
  /** Until then the signer isn't asked again for this relay. */
  heldUntilMs: number;
  count: number;
  countedAtMs: number;
}

const LOCAL_HOLD_MS = 5_000;
const LONGEST_HOLD_MS = 60_000;
const COUNT_WINDOW_MS = 900_000;

/** How long after the n-th login on a relay the next may be signed. A remote signer may ask the user each time. */
const userAuthHoldMs = (count: number, isLocalKey: boolean): number =>
  isLocalKey ? LOCAL_HOLD_MS : Math.min(LOCAL_HOLD_MS * 4 ** (count - 1), LONGEST_HOLD_MS);

/** Signs the account's logins to relays (NIP-42): one at a time per relay, and not too often. */
export class UserAuth {
  readonly #account: () => AuthAccount | undefined;
  readonly #relays = new Map<string, RelayLogins>();

  constructor(account: () => AuthAccount | undefined) {
    this.#account = account;
  }

  /** `latestChallenge` is called after the wait, because the relay may have sent a newer one. */
  sign(url: string, challenge: string, latestChallenge: () => string | undefined): Promise<NostrEvent> {
    const logins = this.#loginsOn(url);
    if (logins.answer?.challenge === challenge) return Promise.resolve(logins.answer.event);
    if (logins.inProgress) return logins.inProgress;
    const login = this.#signWhenAllowed(url, challenge, latestChallenge).finally(() => {
      if (logins.inProgress === login) logins.inProgress = undefined;
    });
    logins.inProgress = login;
    return login;
  }

  hasAnswered(url: string, challenge: string): boolean {
    return this.#relays.get(url)?.answer?.challenge === challenge;
  }

  /** A new socket has new challenges. The pauses between logins stay: they spare the user, not the relay. */
  forgetSocket(url: string): void {
    const logins = this.#loginsOn(url);
    logins.answer = undefined;
    logins.inProgress = undefined;
  }

  /** Call it when another account signs in. */
  reset(): void {
    this.#relays.clear();
  }

  async #signWhenAllowed(
    url: string,
    challenge: string,
    latestChallenge: () => string | undefined,
  ): Promise<NostrEvent> {
    this.#requireAccount();
    const logins = this.#loginsOn(url);
    const number = ++logins.begun;
    const holdMs = logins.heldUntilMs - steadyMs();
    if (holdMs > 0) {
      syncLog('auth', `user AUTH for ${url} held ${Math.round(holdMs / 1000)}s by cooldown`);
      await sleep(holdMs);
      if (logins.begun !== number && logins.inProgress) return logins.inProgress;
    }
    const { pubkey, signer, isLocalKey } = this.#requireAccount();
    const current = latestChallenge() ?? challenge;
    const nowMs = steadyMs();
    logins.count = nowMs - logins.countedAtMs < COUNT_WINDOW_MS ? logins.count + 1 : 1;
    logins.countedAtMs = nowMs;
    logins.heldUntilMs = nowMs + userAuthHoldMs(logins.count, isLocalKey);
    const event = await signer.signEvent(streamAuthTemplate(current, url, nowSeconds()));
    if (event.pubkey !== pubkey) throw new Error('AUTH failed: the signer answered for another account');
    logins.answer = { challenge: current, event };
    return event;
  }

  #requireAccount(): AuthAccount {
    const account = this.#account();
    if (!account) throw new Error('AUTH failed: no signer available (user not logged in)');
    return account;
  }

  #loginsOn(url: string): RelayLogins {
    let logins = this.#relays.get(url);
    if (!logins) this.#relays.set(url, (logins = { begun: 0, heldUntilMs: 0, count: 0, countedAtMs: 0 }));
    return logins;
  }
}

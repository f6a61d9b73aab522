import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RequestOptions } from '#src/core/contracts/relay.ts';
import { isAccountLoginPending } from '#src/core/relay/account-logins.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import type { Dm17Context } from '../types.ts';
import { takeLetters, type TakeOptions } from './take-letters.ts';

const QUERY_TIMEOUT_MS = 8_000;

/**
 * The wraps for the account that one relay holds within these bounds. Fails when the relay has not answered to the end,
 * or may be hiding them.
 */
export async function askForLetters(
  { nostr, self }: Pick<Dm17Context, 'nostr' | 'self'>,
  relay: RelayUrl,
  bounds: NostrFilter,
  options: Pick<RequestOptions, 'signal' | 'turn'> = {},
): Promise<NostrEvent[]> {
  const wraps = await nostr.relay(relay).queryStrict([{ ...lettersFor(self), ...bounds }], {
    ...options,
    timeoutMs: QUERY_TIMEOUT_MS,
  });
  if (wraps.length === 0 && isAccountLoginPending(relay)) throw new Error(`${relay} waits for a login`);
  return wraps;
}

export const lettersFor = (self: Pubkey): NostrFilter => ({ kinds: [GIFT_WRAP_KIND], '#p': [self] });

/**
 * What several relays send at once. Each wrap is opened once, so when one could not be, no relay has been read: the next
 * pass asks all of them again.
 */
export class LetterPass {
  isIntact = true;
  opened = 0;
  unopened = 0;
  readonly #context: Dm17Context;
  readonly #options: TakeOptions;
  readonly #taken = new Set<string>();
  readonly #running: Promise<void>[] = [];

  constructor(context: Dm17Context, options: TakeOptions) {
    this.#context = context;
    this.#options = options;
  }

  /** Resolves when these have been dealt with. Whoever asks for the next page need not wait for it. */
  take(wraps: readonly NostrEvent[]): Promise<void> {
    const fresh = wraps.filter(({ id }) => !this.#taken.has(id));
    for (const { id } of fresh) this.#taken.add(id);
    const running = takeLetters(this.#context, fresh, this.#options).then(({ isDone, opened, unopened }) => {
      this.isIntact &&= isDone;
      this.opened += opened;
      this.unopened += unopened;
    });
    this.#running.push(running);
    return running;
  }

  /** Resolves to whether everything was opened that can be. */
  async end(): Promise<boolean> {
    await Promise.all(this.#running);
    return this.isIntact;
  }
}

import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RequestOptions } from '#src/core/contracts/relay.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import type { Dm17Context } from '../types.ts';
import { takeDms, type TakeOptions } from './take-dms.ts';

const QUERY_TIMEOUT_MS = 8_000;

/** The wraps for the account that one relay has within these bounds. Rejects when the relay didn't answer completely. */
export function queryDmWraps(
  { nostr, self }: Pick<Dm17Context, 'nostr' | 'self'>,
  relay: RelayUrl,
  bounds: NostrFilter,
  options: Pick<RequestOptions, 'signal' | 'turn'> = {},
): Promise<NostrEvent[]> {
  return nostr.relay(relay).queryStrict([{ ...dmWrapFilter(self), ...bounds }], {
    ...options,
    timeoutMs: QUERY_TIMEOUT_MS,
  });
}

export const dmWrapFilter = (self: Pubkey): NostrFilter => ({ kinds: [GIFT_WRAP_KIND], '#p': [self] });

/**
 * Wraps that several relays send at the same time. Each is decrypted only once, so if one fails, no relay counts as
 * read and the next pass queries all of them again.
 */
export class DmPass {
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

  /** Resolves when these wraps have been handled. The next page can be requested before that. */
  take(wraps: readonly NostrEvent[]): Promise<void> {
    const fresh = wraps.filter(({ id }) => !this.#taken.has(id));
    for (const { id } of fresh) this.#taken.add(id);
    const running = takeDms(this.#context, fresh, this.#options).then(({ isDone, opened, unopened }) => {
      this.isIntact &&= isDone;
      this.opened += opened;
      this.unopened += unopened;
    });
    this.#running.push(running);
    return running;
  }

  /** Resolves to whether everything that can be decrypted has been. */
  async end(): Promise<boolean> {
    await Promise.all(this.#running);
    return this.isIntact;
  }
}

import type { NostrFilter } from '../contracts/events.ts';
import type { RelayClient, RequestOptions } from '../contracts/relay.ts';
import { Allowance } from './allowance.ts';

/** Most relays accept events of up to 128 KiB. */
const MAX_EVENT_CHARS = 150_000;
/** A page of a guestbook that lists 150,000 members is that long. */
const MAX_ANSWER_CHARS = 20_000_000;
/** In this time, requests that last get their whole allowance again. */
const WINDOW_MS = 60_000;

/**
 * A relay that the account doesn't use itself. Its owner may be a stranger, who can sign any number of large events, so
 * each answer may only be as long as the request justifies.
 */
export function limitedRelay(relay: RelayClient): RelayClient {
  const limit = (filters: readonly NostrFilter[], options?: RequestOptions): RequestOptions => {
    const allowance = newAllowance(filters, options);
    return { ...options, accepts: (chars) => allowance.takeIfLeft(chars) };
  };
  return {
    query: (filters, options) => relay.query(filters, limit(filters, options)),
    queryStrict: (filters, options) => relay.queryStrict(filters, limit(filters, options)),
    req: (filters, options) => relay.req(filters, limit(filters, options)),
    event: (event, options) => relay.event(event, options),
  };
}

/**
 * Only explicit limits count: the member list of a relay group is a single event of any length, and is requested without
 * one.
 */
function newAllowance(filters: readonly NostrFilter[], { isLasting, turn }: RequestOptions = {}): Allowance {
  const count = filters.reduce((sum, { ids, limit = ids?.length ?? Infinity }) => sum + limit, 0);
  const chars = Math.min((isLasting || turn === 'first' ? Infinity : count) * MAX_EVENT_CHARS, MAX_ANSWER_CHARS);
  return new Allowance(chars, WINDOW_MS / chars);
}

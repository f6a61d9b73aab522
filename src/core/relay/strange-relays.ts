// Any website can link to the page of a group server, and such a server must not learn who visits it. So the account is
// unknown there until the user has chosen the server: it doesn't log in, no request names it, and nothing that it has
// signed is sent.
import { useSyncExternalStore } from 'react';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayClient } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { registerExitReset } from '../exit-resets.ts';
import { Listeners } from '../listeners.ts';
import { isPrivateHost } from '../urls/private-host.ts';
import { translate } from '#src/i18n/translate.ts';

const NOT_JOINED = { id: 'groupChat.joinToSend', defaultMessage: 'Join this channel to send messages.' };

/** Requests of a page can begin this long after it was closed. */
const AFTERWARDS_MS = 60_000;

/** By address. `known`: the user has chosen the server, even if the account's list doesn't name it yet. */
const visited = new Map<string, 'stranger' | 'known'>();
/** Pages that were closed, until their servers are forgotten. */
const leaving = new Map<string, ReturnType<typeof setTimeout>>();
const changes = new Listeners();

const keyOf = (relay: string): string => normalizeRelayUrl(relay) ?? relay;

/** Keeps the account unknown to this relay while its page is open. */
export function visitAsStranger(relay: string): Release {
  const key = keyOf(relay);
  registerExitReset('strange relays', () => visited.clear());
  clearTimeout(leaving.get(key));
  if (!visited.has(key)) note(key, 'stranger');
  return () =>
    void leaving.set(
      key,
      setTimeout(() => {
        leaving.delete(key);
        note(key, undefined);
      }, AFTERWARDS_MS),
    );
}

/** From now on, the relay may know the account. */
export function introduceTo(relay: string): void {
  if (visited.has(keyOf(relay))) note(keyOf(relay), 'known');
}

export const isStrangeRelay = (relay: string): boolean => visited.get(keyOf(relay)) === 'stranger';

/** Links from strangers must not lead into the user's own network. */
export const isForbiddenRelay = (relay: string): boolean => isStrangeRelay(relay) && isPrivateHost(relay);

/** `undefined` before the relay's page is open. */
export const useVisit = (relay: string | undefined): 'stranger' | 'known' | undefined =>
  useSyncExternalStore(
    (listener) => changes.subscribe(listener),
    () => (relay ? visited.get(keyOf(relay)) : undefined),
  );

function note(key: string, visit: 'stranger' | 'known' | undefined): void {
  if (visit) visited.set(key, visit);
  else visited.delete(key);
  changes.notify();
}

/** `open` can throw for relays that aren't called at all. */
export function strangersClient(open: () => RelayClient, account: () => string | undefined): RelayClient {
  const anonymous = (filters: readonly NostrFilter[]) => withoutUser(filters, account());
  return {
    query: async (filters, options) => {
      const asked = anonymous(filters);
      return asked.length > 0 ? open().query(asked, options) : [];
    },
    queryStrict: async (filters, options) => {
      const asked = anonymous(filters);
      return asked.length > 0 ? open().queryStrict(asked, options) : [];
    },
    async *req(filters, options) {
      const asked = anonymous(filters);
      if (asked.length > 0) yield* open().req(asked, options);
    },
    event: async (event, options) => {
      if (event.pubkey === account()) throw new Error(translate(NOT_JOINED));
      return open().event(event, options);
    },
  };
}

/** Drops filters that are only about this user. */
function withoutUser(filters: readonly NostrFilter[], pubkey: string | undefined): NostrFilter[] {
  if (!pubkey) return [...filters];
  const isAboutUser = (value: unknown) =>
    Array.isArray(value) && value.length > 0 && value.every((item) => item === pubkey);
  const withoutThem = (value: unknown) => (Array.isArray(value) ? value.filter((item) => item !== pubkey) : value);
  return filters
    .filter((filter) => !Object.values(filter).some(isAboutUser))
    .map((filter): NostrFilter =>
      Object.fromEntries(Object.entries(filter).map(([name, value]) => [name, withoutThem(value) as never])),
    );
}

import type { NostrFilter } from '../contracts/events.ts';
import type { RelayClient } from '../contracts/relay.ts';
import { translate } from '#src/i18n/translate.ts';

const NOT_JOINED = { id: 'groupChat.joinToSend', defaultMessage: 'Join this channel to send messages.' };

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

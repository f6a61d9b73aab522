import { expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { PAGE_WRAPS, walkPlanePages } from './walk-plane-pages.ts';

test('walkPlanePages requests the next page while it processes the current one', async () => {
  const wraps = Array.from(
    { length: PAGE_WRAPS + 50 },
    (_, at) => ({ id: `${at}`, created_at: 9_999 - at }) as NostrEvent,
  );
  let isAsked = false;
  const queryStrict: RelayClient['queryStrict'] = async ([filter]) => {
    isAsked = true;
    return wraps.filter(({ created_at }) => created_at <= (filter?.until ?? Infinity)).slice(0, PAGE_WRAPS);
  };
  const taken: string[] = [];
  const { total } = await walkPlanePages({
    relay: { queryStrict } as RelayClient,
    url: 'wss://relay.example',
    filter: {},
    firstPage: wraps.slice(0, PAGE_WRAPS),
    isExhaustive: false,
    async onPage(page) {
      await vi.waitUntil(() => isAsked);
      taken.push(...page.map(({ id }) => id));
      return true;
    },
  });
  expect([total, taken]).toEqual([wraps.length, wraps.map(({ id }) => id)]);
});

import { expect, test } from 'vitest';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayClient } from '../contracts/relay.ts';
import { publishToAnyRelay } from './publish-to-any-relay.ts';

const pool = {
  relay: (url: string) =>
    ({
      event: async () => {
        if (url !== 'good') throw new Error(`${url} refused`);
      },
    }) as unknown as RelayClient,
};

test('publishToAnyRelay rejects with the given message if no relay accepts the event', async () => {
  const event = {} as NostrEvent;
  await publishToAnyRelay(pool, ['bad', 'good'], event, 'Not sent');
  await expect(publishToAnyRelay(pool, ['bad'], event, 'Not sent')).rejects.toMatchObject({
    message: 'Not sent',
    cause: { errors: [{ message: 'bad refused' }] },
  });
  await expect(publishToAnyRelay(pool, [], event, 'Not sent')).rejects.toThrow('Not sent');
});

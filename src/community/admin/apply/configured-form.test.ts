import { expect, test, vi } from 'vitest';
import { configuredApplyForm } from './configured-form.ts';

await vi.hoisted(async () => {
  const { naddrEncode } = await import('nostr-tools/nip19');
  const address = { kind: 30_078, identifier: 'app.ostrel.apply.v1', pubkey: 'a'.repeat(64) };
  const OSTREL_APPLY = naddrEncode({ ...address, relays: ['wss://former.example'] });
  Object.assign(globalThis, { ENV: { OSTREL_APPLY, RELAYS: 'wss://present.example' } });
});

test('configuredApplyForm adds the site’s relays to those of the configured address', () =>
  expect(configuredApplyForm()?.relays).toEqual(['wss://former.example', 'wss://present.example']));

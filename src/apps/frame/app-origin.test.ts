import { createHmac } from 'node:crypto';
import { expect, test } from 'vitest';
import { type AppIdentity, appOriginId } from './app-origin.ts';

const SEED = '00000000-0000-4000-8000-000000000000';
const app: AppIdentity = { scopeKey: 'dm|x', sessionId: 's', url: 'u', encryption: undefined, pubkey: 'ab' };

test('appOriginId has 50 characters and differs by account, conversation, session, URL and key', () => {
  const text = 'webxdc|["dm|x","s","u","","","ab"]';
  const hash = BigInt(`0x${createHmac('sha256', SEED).update(text).digest('hex')}`);
  expect(appOriginId(SEED, app)).toBe(hash.toString(36).padStart(50, '0'));
  const others: Partial<AppIdentity>[] = [
    { pubkey: undefined },
    { scopeKey: 'dm|y' },
    { sessionId: 't' },
    { url: 'v' },
    { encryption: { key: 'k', nonce: 'n' } },
  ];
  const ids = [app, ...others.map((other) => ({ ...app, ...other }))].map((each) => appOriginId(SEED, each));
  expect(new Set(ids).size).toBe(6);
  expect(ids.every((id) => /^[0-9a-z]{50}$/.test(id))).toBe(true);
});

import { expect, test } from 'vitest';
import { DM_CALL_KIND } from '#src/dm/calls/call-notification.ts';
import { Person } from '#src/dm/person.fixture.ts';
import { dm17RowOf } from '#src/dm/protocol/rumor.ts';
import { parseDmCallSignal, signalTags } from './call-signals.ts';
import { deriveDmCallKeys, newDmCallSecret } from './dm-call-keys.ts';

const [ana, bo, cy] = [new Person(), new Person(), new Person()];
const { callId, secretHex } = newDmCallSecret();
const BROKER = 'https://voice.example';
const OFFER = signalTags({ phase: 'offer', callId, secretHex, broker: BROKER }, bo.pubkey);

const read = (content: string, tags: string[][], to = [bo]) =>
  parseDmCallSignal(
    dm17RowOf(ana.rumor(to, { kind: DM_CALL_KIND, content, tags: tags.slice(1), createdAt: 5 }), bo.pubkey)!,
  );
const withTag = (name: string, value: string) => OFFER.map((tag) => (tag[0] === name ? [name, value] : tag));

test('an offer has the secret and the broker, also for other devices of the caller', () => {
  const offer = { phase: 'offer', callId, secretHex, broker: BROKER, author: ana.pubkey, createdAtMs: 5_000 };
  expect(OFFER.map(([name]) => name)).toEqual(['p', 'call', 'secret', 'broker']);
  expect(read('offer', OFFER)).toEqual({ ...offer, peer: ana.pubkey });
  const copy = dm17RowOf(
    ana.rumor([bo], { kind: DM_CALL_KIND, content: 'offer', tags: OFFER.slice(1), createdAt: 5 }),
    ana.pubkey,
  );
  expect(parseDmCallSignal(copy!)).toEqual({ ...offer, peer: bo.pubkey });
});

test.each<[string, string, string[][], Person[]?]>([
  ['an unknown phase', 'hello', OFFER],
  ['no call id', 'answer', [OFFER[0]!]],
  ['two recipients', 'answer', OFFER, [bo, cy]],
  ['the secret of another call', 'offer', withTag('secret', newDmCallSecret().secretHex)],
  ['a malformed secret', 'offer', withTag('secret', 'x')],
  ['an unencrypted broker URL', 'offer', withTag('broker', 'http://voice.example')],
  ['a broker URL that is too long', 'offer', withTag('broker', `${BROKER}/${'x'.repeat(500)}`)],
])('parseDmCallSignal rejects a signal with %s', (_, content, tags, to) =>
  expect(read(content, tags, to)).toBeUndefined(),
);

test('deriveDmCallKeys derives the room and the media key from the secret alone', () => {
  const { mediaKey, room } = deriveDmCallKeys('01'.repeat(32));
  expect(room.pk).toMatchInlineSnapshot(`"2cb45c14a9d58df51586cee1dd765033ea7df131b3c7f89b244c6f177ef6365b"`);
  expect(Buffer.from(mediaKey).toString('hex')).toMatchInlineSnapshot(
    `"dbfe9f1b085ca9f9e72270b599afc3b0cc1f0b581a3d309d97446684c162b59c"`,
  );
});

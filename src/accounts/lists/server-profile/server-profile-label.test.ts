import { expect, test } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { buildServerProfileLabel, newestServerProfileLabel, type ServerProfileFields } from './server-profile-label.ts';

const ana = 'a'.repeat(64) as Pubkey;
const ben = 'b'.repeat(64);
const relay = 'wss://one.example';

const labelEvent = (profile: ServerProfileFields, fields: Partial<Rumor> = {}): Rumor => ({
  id: 'e',
  pubkey: ana,
  kind: 1_985,
  created_at: 1,
  content: '',
  tags: buildServerProfileLabel(ana, relay, profile).tags,
  ...fields,
});
const read = (...events: readonly Rumor[]) => newestServerProfileLabel(events, ana, relay);

test('a label is read as it was set, without what is no colour', () => {
  const { label } = buildServerProfileLabel(ana, relay, { nickname: ' Ana ', label: ' ', color: '#12345' });
  expect(label).toEqual({ relay, nickname: 'Ana' });
  expect(read(labelEvent({ nickname: ' Ana ', label: ' ', color: '#12345' }))).toEqual(label);
  expect(read(labelEvent({ color: '#0aF' }))).toEqual({ relay, color: '#0aF' });
});

test.each([
  ['by somebody else', { pubkey: ben }],
  ['about another server', { tags: buildServerProfileLabel(ana, 'wss://two.example', { nickname: 'Ana' }).tags }],
  ['about nobody', { tags: labelEvent({ nickname: 'Ana' }).tags.filter(([name]) => name !== 'p') }],
])('a label %s does not count', (_, fields) => expect(read(labelEvent({ nickname: 'Ana' }, fields))).toBeUndefined());

test('a nickname that was taken back is gone, although the relay still has it', () => {
  const [set, cleared] = [labelEvent({ nickname: 'Ana' }), labelEvent({}, { id: 'f', created_at: 2 })];
  expect(read(set, cleared)).toBeUndefined();
});

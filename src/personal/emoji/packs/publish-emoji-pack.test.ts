import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  type AccountNetwork,
  edition,
  loseRelay,
  newestOn,
  startAccountNetwork,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { draftOfPack } from './pack-draft.ts';
import { publishEmojiPack } from './publish-emoji-pack.ts';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const pack = (created_at: number, ...codes: string[]) =>
  edition({
    kind: 30_030,
    created_at,
    tags: [['d', 'cats'], ...codes.map((code) => ['emoji', code, `https://media.example/${code}.png`])],
  });
const shown = pack(1_000, 'wave');
const newer = pack(2_000, 'wave', 'nap');
const codesOn = (relays: readonly TestRelay[]) =>
  newestOn(relays, 30_030)?.tags.flatMap(([name, code]) => (name === 'emoji' ? [code] : []));

async function editPack() {
  const draft = draftOfPack(shown, () => 'row');
  const rows = [...draft.rows, { id: 'new', shortcode: 'hop', url: 'https://media.example/hop.png' }];
  return publishEmojiPack(await network.openDevice(), { ...draft, name: 'Cats', rows }, shown);
}

test('publishEmojiPack keeps emoji that only one relay has, and rejects while that relay is silent', async () => {
  const [old, current] = network.relays;
  old.add(shown);
  current.add(newer);
  current.script({ silent: true });
  await expect(editPack()).rejects.toThrow('Not all of your relays answered');
  expect(codesOn([old])).toEqual(['wave']);
  current.script();
  await editPack();
  expect(codesOn([old])).toEqual(['wave', 'hop', 'nap']);
  expect(codesOn([current])).toEqual(['wave', 'hop', 'nap']);
});

test('a relay that has been down for long does not block an edit, and its newer pack stays the newest', async () => {
  const [gone, other] = network.relays;
  gone.add(newer);
  other.add(shown);
  gone.script({ down: true });
  loseRelay(gone);
  await editPack().catch(() => {}); // It waits for the lost relay.
  expect(codesOn([other])).toEqual(['wave', 'hop']);
  expect(codesOn(network.relays)).toEqual(['wave', 'nap']);
});

import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { composerDrafts, readComposerDraft, saveComposerDraft } from './composer-drafts.ts';

test('two accounts on one device keep separate drafts for the same chat', async () => {
  await composerDrafts.ready();
  const ann = 'a'.repeat(64) as Pubkey;
  const bob = 'b'.repeat(64) as Pubkey;
  const draftOf = (account: Pubkey) => {
    setActivePubkey(account);
    return readComposerDraft('chat').content;
  };
  const write = (account: Pubkey, content: string) => {
    setActivePubkey(account);
    saveComposerDraft('chat', { content });
  };
  write(ann, 'From Ann');
  expect(draftOf(bob)).toBe('');
  write(bob, 'From Bob');
  expect(draftOf(ann)).toBe('From Ann');
  write(ann, ''); // as after sending
  expect(draftOf(bob)).toBe('From Bob');
  write(ann, 'Ann again');
  write(bob, '');
  expect([draftOf(ann), draftOf(bob)]).toEqual(['Ann again', '']);

  composerDrafts.reset(); // Simulates a page that hasn't read the drafts yet.
  write(bob, '');
  await composerDrafts.ready();
  expect(draftOf(ann)).toBe('Ann again');
});

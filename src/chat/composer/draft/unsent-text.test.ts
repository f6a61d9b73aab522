import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { composerDrafts, composerKeyOf, saveComposerDraft } from './composer-drafts.ts';
import { unsentTextOf } from './unsent-text.ts';

test('unsentTextOf returns the account’s drafts in a channel and its threads', async () => {
  await composerDrafts.ready();
  const write = (author: string, content: string, channel: string, thread?: string) => {
    setActivePubkey(author.repeat(64) as Pubkey);
    saveComposerDraft(composerKeyOf(undefined, channel, thread), { content });
  };
  write('b', 'By somebody else', 'channel');
  write('a', 'For the channel', 'channel');
  write('a', 'For a thread', 'channel', 'thread:1');
  write('a', 'For another one', 'channel2');
  expect(unsentTextOf('channel')).toBe('For the channel\n\nFor a thread');
});

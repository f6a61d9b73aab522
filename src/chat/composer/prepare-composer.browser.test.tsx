import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { noteEncode } from 'nostr-tools/nip19';
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import { ADA, renderMessages } from '../timeline/message/message.fixture.tsx';
import { ChatComposer } from './chat-composer.tsx';
import { composerDrafts, composerKeyOf, saveComposerDraft } from './draft/composer-drafts.ts';
import { newPollDraft } from './polls/poll-draft.ts';
import { prepareComposer } from './prepare-composer.ts';

beforeEach(async () => {
  await page.viewport(900, 700);
  setActivePubkey(ADA);
  await composerDrafts.ready();
});

const open = (groupId: string) =>
  renderMessages(
    <ChatComposer
      groupId={groupId}
      sendOverride={async () => {}}
      sendPoll={async () => {}}
      attachments={{ isEncrypted: true, lifetimeSecs: 0 }}
    />,
  );

test('a draft with a poll, a GIF and a quoted message has its full height from the first frame on', async () => {
  const url = 'https://gifs.example/cat.gif';
  saveComposerDraft(composerKeyOf(undefined, 'full'), {
    content: `Which one?\nnostr:${noteEncode('a'.repeat(64))}`,
    attachments: [
      [
        url,
        [
          ['url', url],
          ['m', 'image/gif'],
        ],
      ],
    ],
    poll: { ...newPollDraft(), isOpen: true },
  });
  await prepareComposer('full');
  const heights = new Set<number>();
  const composer = () => document.querySelector<HTMLElement>('.composer-box');
  const watcher = new ResizeObserver(() => heights.add(composer()!.offsetHeight));
  const arrival = new MutationObserver(() => {
    if (composer()) watcher.observe(composer()!);
  });
  arrival.observe(document.body, { childList: true, subtree: true });
  await open('full');
  await expect.element(page.getByRole('list', { name: 'Attachments' })).toBeVisible();
  await expect.element(page.getByRole('textbox', { name: 'Option 1' })).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Remove quote' })).toBeVisible();
  await expect.poll(() => document.querySelector('[data-painted]')).not.toBeNull();
  arrival.disconnect();
  watcher.disconnect();
  expect([...heights]).toEqual([composer()!.offsetHeight]);
});

test('a text box that opened with several lines has one line when it is emptied', async () => {
  saveComposerDraft(composerKeyOf(undefined, 'long'), { content: 'one\ntwo\nthree' });
  await open('long');
  const box = page.getByRole('textbox', { name: 'Message this channel…' });
  const height = () => (box.element() as HTMLElement).offsetHeight;
  const long = height();
  await userEvent.clear(box);
  expect(height()).toBeLessThan(long / 2);
});

import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { renderMessages } from '../../timeline/message/message.fixture.tsx';
import { ChatComposer, type ChatComposerProps } from '../chat-composer.tsx';

const slowUpload = vi.hoisted(() => Promise.withResolvers<void>());
vi.mock(import('#src/media/upload/use-upload-file.ts'), async (original) => ({
  ...(await original()),
  useMediaUploads: () => ({
    preflight: () => Promise.resolve(undefined),
    upload: async ({ name }) => {
      if (name.startsWith('slow')) await slowUpload.promise;
      // Simulates a signer request that nobody answers.
      if (name.startsWith('stuck')) await new Promise(() => {});
      return [['url', `https://media.example/${name}`]];
    },
  }),
}));

const send = vi.fn<ChatComposerProps['sendOverride']>().mockResolvedValue(undefined);
const composer = (groupId: string) => (
  <div className="pt-100">
    <ChatComposer
      relayUrl={'wss://relay.example' as RelayUrl}
      groupId={groupId}
      sendOverride={send}
      attachments={{ isEncrypted: false, lifetimeSecs: 0 }}
    />
  </div>
);
const box = page.getByRole('textbox', { name: 'Message this channel…' });
const files = page.getByRole('list', { name: 'Attachments' }).getByRole('listitem');
async function pick(...names: string[]) {
  await expect.poll(() => document.querySelector('input[type=file]')).not.toBeNull();
  await userEvent.upload(
    page.getByLabelText('Attach').last(),
    names.map((name) => new File(['sky'], name, { type: 'text/plain' })),
  );
}

test('attached files return with the draft, without duplicates; removing one removes its line', async () => {
  await page.viewport(900, 700);
  const { update } = await renderMessages(composer('one'));
  await pick('notes.txt', 'map.txt', 'notes.txt');
  await expect.element(page.getByRole('button', { name: 'Edit notes.txt' })).toBeVisible();
  await expect.poll(() => files.elements().length).toBe(2);
  await box.fill('Look:\nhttps://media.example/notes.txt\nand tell');

  update(composer('two'));
  await expect.element(box).toHaveValue('');
  expect(files.elements()).toEqual([]);
  update(composer('one'));
  await expect.poll(() => files.elements().length).toBe(2);

  await files.first().hover();
  await files.first().getByRole('button', { name: 'Remove attachment' }).click();
  await expect.element(box).toHaveValue('Look:\nand tell');
  await expect.element(box).toHaveFocus();
  await page.getByRole('button', { name: 'Send message' }).click();
  const [content, tags] = send.mock.lastCall ?? [];
  expect(content).toBe('Look:\nand tell\nhttps://media.example/map.txt');
  const entries = ['url https://media.example/map.txt', 'm text/plain', 'name map.txt', 'size 3'];
  expect(tags?.find(([name]) => name === 'imeta')).toEqual(['imeta', ...entries]);
  expect(files.elements()).toEqual([]);
});

test('a 3D model is sent with its thumbnail', async () => {
  await renderMessages(composer('models'));
  await expect.poll(() => document.querySelector('input[type=file]')).not.toBeNull();
  const facet = 'facet normal 0 0 1 outer loop vertex 0 0 0 vertex 9 0 0 vertex 0 9 0 endloop endfacet';
  const model = new File([`solid foot\n${facet}\nendsolid foot`], 'foot.stl');
  await userEvent.upload(page.getByLabelText('Attach').last(), model);
  await expect.element(page.getByRole('button', { name: 'Edit foot.stl' })).toBeVisible();
  await page.getByRole('button', { name: 'Send message' }).click();
  const [, tags] = send.mock.lastCall ?? [];
  expect(tags?.find(([name]) => name === 'imeta')).toContain('thumb https://media.example/foot.png');
});

test('sending a command keeps the attached files, including those still uploading', async () => {
  await renderMessages(composer('commands'));
  await pick('slow.txt', 'there.txt');
  await expect.element(page.getByRole('button', { name: 'Edit there.txt' })).toBeVisible();
  await box.fill('/shru');
  await page.getByRole('option', { name: '/shrug' }).click();
  await expect.poll(() => send.mock.lastCall?.[0]).toBe('¯\\_(ツ)_/¯');
  expect(send.mock.lastCall?.[1].filter(([name]) => name === 'imeta')).toEqual([]);
  await expect.element(page.getByRole('button', { name: 'Edit there.txt' })).toBeVisible();
  slowUpload.resolve();
  await expect.element(page.getByRole('button', { name: 'Edit slow.txt' })).toBeVisible();
});

test('cancelling stuck uploads lets the next file upload', async () => {
  await renderMessages(composer('stuck'));
  await pick('stuck 1.txt', 'stuck 2.txt', 'stuck 3.txt', 'next.txt');
  await expect.poll(() => files.elements().length).toBe(4);
  for (const name of ['1', '2', '3']) await page.getByRole('button', { name: `Cancel stuck ${name}.txt` }).click();
  await expect.element(page.getByRole('button', { name: 'Edit next.txt' })).toBeVisible();
});

test('a file dropped outside the composer is ignored and does not replace the page', async () => {
  await renderMessages(composer('missed'));
  await pick('there.txt');
  await expect.element(page.getByRole('button', { name: 'Edit there.txt' })).toBeVisible();
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(['sky'], 'missed.txt', { type: 'text/plain' }));
  const isHandled = (name: string) =>
    !document.body.dispatchEvent(new DragEvent(name, { dataTransfer, bubbles: true, cancelable: true }));
  expect([isHandled('dragover'), isHandled('drop')]).toEqual([true, true]);
  expect(files.elements()).toHaveLength(1);
});

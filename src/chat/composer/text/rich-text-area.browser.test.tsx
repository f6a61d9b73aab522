import { npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { renderComposer } from './composer.fixture.tsx';

const ANN = 'a1'.repeat(32) as Pubkey;
const ann = `nostr:${npubEncode(ANN)}`;
const names = { [ANN]: 'Ann' };
const emojiUrl = (shortcode: string) => (shortcode === 'party' ? 'https://emoji.example/party.png' : undefined);

const undo = () => userEvent.keyboard('{Control>}z{/Control}');
const redo = () => userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}');

/** Focuses the field and sets the caret or selection. */
function select(field: HTMLTextAreaElement, start: number, end = start): void {
  field.focus();
  field.setSelectionRange(start, end);
}

const selected = ({ selectionStart, selectionEnd }: HTMLTextAreaElement) => [selectionStart, selectionEnd];

test('a mention is edited as one unit: Backspace deletes it whole, and undo restores it', async () => {
  const { field, canonical } = await renderComposer({ text: `hi ${ann}`, names });
  expect(field.value).toBe('hi @Ann');
  select(field, 7);
  await userEvent.keyboard('xy');
  expect([field.value, canonical(), selected(field)]).toEqual(['hi @Ann xy', `hi ${ann} xy`, [10, 10]]);
  select(field, 7);
  await userEvent.keyboard('{Backspace}');
  expect([field.value, canonical()]).toEqual(['hi  xy', 'hi  xy']);
  await undo();
  expect([field.value, canonical()]).toEqual(['hi @Ann xy', `hi ${ann} xy`]);
  await redo();
  expect([field.value, canonical()]).toEqual(['hi  xy', 'hi  xy']);
});

test('formatting shortcuts apply to the selection, include mentions whole, and can be undone', async () => {
  const { field, canonical } = await renderComposer({ text: `one ${ann}`, names });
  select(field, 5, 7);
  await userEvent.keyboard('{Control>}b{/Control}');
  // The code for formatting may still be loading.
  await expect
    .poll(() => [canonical(), field.value, selected(field)])
    .toEqual([`one **${ann}**`, 'one **@Ann**', [6, 10]]);
  await userEvent.keyboard('{Control>}{Shift>}h{/Shift}{/Control}');
  expect(canonical()).toBe(`one **||${ann}||**`);
  await undo();
  await undo();
  expect([canonical(), field.value]).toEqual([`one ${ann}`, 'one @Ann']);
});

test('quoting several lines is one undo step', async () => {
  const { field, canonical } = await renderComposer({ text: 'one\ntwo' });
  select(field, 0, 7);
  await userEvent.keyboard('{Control>}{Shift>}.{/Shift}{/Control}');
  await expect.poll(canonical).toBe('> one\n> two');
  await undo();
  expect(canonical()).toBe('one\ntwo');
});

test('a mention that is cut and pasted is still a mention', async () => {
  const { field, canonical } = await renderComposer({ text: `to ${ann}!`, names });
  select(field, 4, 8);
  await userEvent.cut();
  expect([canonical(), field.value]).toEqual(['to ', 'to ']);
  await userEvent.paste();
  expect([canonical(), field.value, selected(field)]).toEqual([`to ${ann}!`, 'to @Ann!', [8, 8]]);
  await undo();
  expect([canonical(), field.value]).toEqual(['to ', 'to ']);
  await undo();
  expect([canonical(), field.value]).toEqual([`to ${ann}!`, 'to @Ann!']);
});

test('completeEdit replaces typed text immediately, and undo restores the typed text', async () => {
  const { field, canonical } = await renderComposer({
    completeEdit: (display, caret) =>
      display.endsWith(':)') ? { start: caret - 2, end: caret, replacement: '🙂' } : null,
  });
  select(field, 0);
  await userEvent.keyboard('hey :)');
  expect([canonical(), field.value]).toEqual(['hey 🙂', 'hey 🙂']);
  await undo();
  expect(canonical()).toBe('hey :)');
});

test('a custom emoji appears with its closing colon, and undo removes it', async () => {
  const { field, canonical } = await renderComposer({ emojiUrl });
  select(field, 0);
  await userEvent.keyboard('a :party:');
  expect([canonical(), field.value]).toEqual(['a :party:', 'a ⬜']);
  // The browser decides how much typing one undo step covers; the typed shortcode is never restored.
  await undo();
  expect(['a :party', 'a ', 'a', '']).toContain(canonical());
});

test('a mention label that changes when its profile loads leaves the selection unchanged', async () => {
  const { field, canonical, rename } = await renderComposer({ text: `${ann} hello` });
  select(field, field.value.length - 5, field.value.length);
  rename(ANN, 'Annabel');
  await expect.element(field).toHaveValue('@Annabel hello');
  expect([selected(field), canonical()]).toEqual([[9, 14], `${ann} hello`]);
});

const compose = (text: string) =>
  cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });

test('an added space or a changed label does not interrupt an input method’s composition', async () => {
  const { field, canonical, rename } = await renderComposer({ text: ann, names });
  const events: string[] = [];
  for (const type of ['compositionstart', 'compositionend']) field.addEventListener(type, () => events.push(type));
  select(field, 4);
  await compose('n');
  await compose('ni');
  expect([field.value, canonical()]).toEqual(['@Annni', `${ann} ni`]);
  rename(ANN, 'Annabel');
  await compose('nihao');
  expect([field.value, events]).toEqual(['@Annnihao', ['compositionstart']]);
  await cdp().send('Input.insertText', { text: '你好' });
  expect(events).toEqual(['compositionstart', 'compositionend']);
  await expect.element(field).toHaveValue('@Annabel你好');
  expect([canonical(), selected(field)]).toEqual([`${ann}你好`, [10, 10]]);
});

test('text inserted during an input method’s composition goes after the composed text', async () => {
  const { screen, field, canonical } = await renderComposer({
    text: 'a ',
    lists: ({ handle }) => (
      <button
        type="button"
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => handle.insertAtSelection('!')}
      >
        Insert
      </button>
    ),
  });
  select(field, 2);
  await compose('ni');
  await screen.getByRole('button', { name: 'Insert' }).click();
  expect([field.value, canonical()]).toEqual(['a ni!', 'a ni!']);
  await userEvent.keyboard('?');
  expect([field.value, canonical()]).toEqual(['a ni!?', 'a ni!?']);
});

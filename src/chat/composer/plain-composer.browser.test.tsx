import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { renderMessages } from '../timeline/message/message.fixture.tsx';
import { ChatComposer, type ChatComposerProps } from './chat-composer.tsx';

const tools = vi.hoisted(() => Promise.withResolvers<void>());
vi.mock(import('./writing-tools.tsx'), async (importOriginal) => {
  await tools.promise;
  return importOriginal();
});

const box = page.getByRole('textbox', { name: 'Message this channel…' });

test('a poll can be created before the writing tools have loaded', async () => {
  await renderMessages(<ChatComposer groupId="poll" sendOverride={async () => {}} sendPoll={async () => {}} />);
  await box.click();
  await userEvent.keyboard('/poll{Enter}');
  await expect.element(page.getByRole('textbox', { name: 'Option 1' })).toBeVisible();
});

test('messages can be sent before the writing tools load, which keep the text and the focus', async () => {
  const send = vi.fn<ChatComposerProps['sendOverride']>().mockResolvedValue(undefined);
  await renderMessages(<ChatComposer groupId="plain" sendOverride={send} />);
  const field = box.element() as HTMLTextAreaElement;
  await box.click();
  await userEvent.keyboard('hi{Enter}there{Enter}**and** more');
  expect([field.value, send.mock.calls.map(([text]) => text)]).toEqual(['**and** more', ['hi', 'there']]);
  expect(document.querySelector('[data-painted]')).toBeNull();
  const { offsetHeight } = field;

  await cdp().send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  tools.resolve();
  await expect.poll(() => document.querySelector('.rt-bold')?.textContent).toBe('and');
  await cdp().send('Input.insertText', { text: '日' });
  expect(box.element()).toBe(field);
  expect([document.activeElement, field.value, field.selectionStart]).toEqual([field, '**and** more日', 13]);
  expect(field.offsetHeight).toBe(offsetHeight);
});

test('a message is sent before the text box re-renders', async () => {
  const shownThen: string[] = [];
  const send = async () => {
    // Simulates signing, which takes some steps before the message goes to the relays.
    for (let step = 0; step < 50; step++) await Promise.resolve();
    shownThen.push((box.element() as HTMLTextAreaElement).value);
  };
  await renderMessages(<ChatComposer groupId="leaves" sendOverride={send} />);
  await box.click();
  await userEvent.keyboard('hi{Enter}there{Enter}');
  expect(shownThen).toEqual(['hi', 'there']);
  await expect.element(box).toHaveValue('');
});

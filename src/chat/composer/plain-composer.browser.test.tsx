import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { toast } from '#src/shell/ui/toast.ts';
import { renderMessages } from '../timeline/message/message.fixture.tsx';
import { ChatComposer, type ChatComposerProps } from './chat-composer.tsx';

const tools = vi.hoisted(() => Promise.withResolvers<void>());
vi.mock(import('./writing-tools.tsx'), async (importOriginal) => {
  await tools.promise;
  return importOriginal();
});
vi.mock(import('#src/shell/ui/toast.ts'), { spy: true });

const box = page.getByRole('textbox', { name: 'Message this channel…' });

test('what is written before the writing tools are there is sent and goes on in the same box', async () => {
  const send = vi.fn<ChatComposerProps['sendOverride']>().mockResolvedValue(undefined);
  const onEditLast = vi.fn<() => boolean>().mockReturnValue(true);
  await renderMessages(<ChatComposer relayUrl="dm" groupId="plain" sendOverride={send} onEditLast={onEditLast} />);
  const field = box.element() as HTMLTextAreaElement;
  await box.click();
  await userEvent.keyboard('{ArrowUp}hi{Enter}there{Enter}**and** more');
  await userEvent.keyboard('{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}');
  expect([field.value, send.mock.calls]).toEqual(['**and** more', []]);
  const { offsetHeight } = field;

  field.setSelectionRange(12, 12);
  await cdp().send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  tools.resolve();
  await new Promise((done) => setTimeout(done, 300));
  expect(document.querySelector('[data-painted]')).toBeNull();
  await cdp().send('Input.insertText', { text: '日' });

  await expect.poll(() => send.mock.calls.map(([text]) => text)).toEqual(['hi', 'there']);
  await expect.poll(() => document.querySelector('.rt-bold')?.textContent).toBe('and');
  expect(box.element()).toBe(field);
  expect([document.activeElement, field.value, field.selectionStart]).toEqual([field, '**and** more日', 13]);
  expect(field.offsetHeight).toBe(offsetHeight);
  expect(onEditLast).not.toHaveBeenCalled();
  expect(toast).not.toHaveBeenCalled();
});

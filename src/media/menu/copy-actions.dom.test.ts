import { afterEach, expect, test } from 'vitest';
import { contextCopyActions } from './copy-actions.ts';

afterEach(() => document.getSelection()?.removeAllRanges());

function showMessage(html: string): { message: Element; target: Element } {
  document.body.innerHTML = `<article>${html}</article><article>another</article>`;
  const message = document.querySelector('article') as Element;
  return { message, target: message.querySelector('b') ?? message };
}

test.each([
  ['a link', '<a href="https://a.example/x"><b>x</b></a>', ['Copy link']],
  [
    'a link that shows another address',
    '<a href="/c/1" data-copy-url="https://a.example/c/1"><b>x</b></a>',
    ['Copy link'],
  ],
  ['a mail address', '<a href="mailto:ada@a.example"><b>x</b></a>', ['Copy email address']],
  ['a place inside the program', '<a href="/c/1"><b>x</b></a>', undefined],
  ['a script', '<a href="javascript:x"><b>x</b></a>', undefined],
])('a right click on %s offers to copy it', (_, html, labels) => {
  const { message, target } = showMessage(html);
  expect(contextCopyActions(target, message)?.map(({ label }) => label)).toEqual(labels);
});

test('selected text is offered by the message that holds some of it', () => {
  const { message, target } = showMessage('<b>hello</b>');
  const other = document.querySelectorAll('article')[1] as Element;
  document.getSelection()?.selectAllChildren(target);
  expect(contextCopyActions(target, message)?.map(({ id }) => id)).toEqual(['copy-selection']);
  expect(contextCopyActions(other, other)).toBeUndefined();
});

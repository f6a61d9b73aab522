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
  ['a link with its own copy URL', '<a href="/c/1" data-copy-url="https://a.example/c/1"><b>x</b></a>', ['Copy link']],
  ['an email link', '<a href="mailto:ada@a.example"><b>x</b></a>', ['Copy email address']],
  ['a link inside the app', '<a href="/c/1"><b>x</b></a>', undefined],
  ['a script link', '<a href="javascript:x"><b>x</b></a>', undefined],
])('contextCopyActions for a right click on %s', (_, html, labels) => {
  const { message, target } = showMessage(html);
  expect(contextCopyActions(target, message)?.map(({ label }) => label)).toEqual(labels);
});

test('selected text can be copied only from the message that contains it', () => {
  const { message, target } = showMessage('<b>hello</b>');
  const other = document.querySelectorAll('article')[1] as Element;
  document.getSelection()?.selectAllChildren(target);
  expect(contextCopyActions(target, message)?.map(({ id }) => id)).toEqual(['copy-selection']);
  expect(contextCopyActions(other, other)).toBeUndefined();
});

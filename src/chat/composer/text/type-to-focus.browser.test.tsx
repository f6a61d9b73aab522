import '#src/styles/styles.css';
import { beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { Release } from '#src/core/contracts/release.ts';
import { canAutoFocus, registerTypeToFocus } from './type-to-focus.ts';

let releases: Release[] = [];

/** Two composers; the second one is newer. */
beforeEach(() => {
  for (const release of releases) release();
  document.body.innerHTML =
    '<div id="one"><textarea></textarea></div><div id="two"><textarea></textarea></div><input /><button>Go</button>';
  const fields = document.querySelectorAll('textarea');
  releases = Array.from(fields, (current) => registerTypeToFocus({ current }));
});

const field = (id: string) => document.querySelector(`#${id} textarea`) as HTMLTextAreaElement;
const add = (html: string) => document.body.insertAdjacentHTML('beforeend', html);

test('typing anywhere focuses the newest composer, or the older one after the newest is released', async () => {
  await userEvent.keyboard('a b');
  expect(field('two').value).toBe('a b');
  releases[1]?.();
  field('two').blur();
  await userEvent.keyboard('c');
  expect(field('one').value).toBe('c');
});

test.each<[what: string, prepare: () => void, keys: string]>([
  ['another field has the focus', () => document.querySelector('input')?.focus(), 'a'],
  ['a menu is open', () => add('<div role="menu"></div>'), 'a'],
  ['the composer is inert', () => document.querySelector('#two')?.setAttribute('inert', ''), 'a'],
  ['the composer is hidden', () => document.querySelector('#two')?.setAttribute('hidden', ''), 'a'],
  ['a shortcut is pressed', () => {}, '{Control>}k{/Control}'],
  ['the key is not a letter', () => {}, '{ArrowDown}'],
  ['Space presses a button', () => document.querySelector('button')?.focus(), ' '],
])('typing does not focus a composer when %s', async (_, prepare, keys) => {
  prepare();
  const focused = document.activeElement;
  await userEvent.keyboard(keys);
  expect(document.activeElement).toBe(focused);
});

test('typing focuses a composer inside a dialog', async () => {
  document.querySelector('#two')?.setAttribute('role', 'dialog');
  await userEvent.keyboard('a');
  expect(field('two').value).toBe('a');
});

test('canAutoFocus ignores a dialog that is closing', () => {
  add('<div role="dialog" data-state="open"></div>');
  expect(canAutoFocus(field('two'))).toBe(false);
  document.querySelector<HTMLElement>('[role=dialog]')!.dataset.state = 'closed';
  expect(canAutoFocus(field('two'))).toBe(true);
});

test('canAutoFocus returns false while the user navigates by keyboard', async () => {
  expect(canAutoFocus(field('two'))).toBe(true);
  document.querySelector('input')?.focus();
  await userEvent.tab();
  expect(document.activeElement?.textContent).toBe('Go');
  expect(canAutoFocus(field('two'))).toBe(false);
});

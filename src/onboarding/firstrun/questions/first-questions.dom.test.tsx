import { IDBFactory } from 'fake-indexeddb';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let root: Root;

/** Opens a new page with a logged-in user, who is about to be asked. */
async function open() {
  vi.resetModules();
  const { loadLogins, storeLogins } = await import('#src/accounts/login/logins.ts');
  const { createNsecLogin } = await import('#src/accounts/login/login-record.ts');
  const prompt = await import('#src/notify/push/notification-prompt.ts');
  const { FirstQuestions } = await import('./first-questions.tsx');
  await import('./question-screen.tsx');
  await storeLogins([createNsecLogin(nsecEncode(generateSecretKey()))]);
  await loadLogins();
  vi.useFakeTimers();
  await act(async () => root.render(<FirstQuestions />));
  prompt.requestNotificationPrompt();
  return prompt;
}
const pass = (ms: number) => act(async () => vi.advanceTimersByTimeAsync(ms));
const button = () =>
  [...document.querySelectorAll('button')].find((each) => each.textContent === 'Enable notifications');

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  localStorage.clear();
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the notification question closes after consent, even if the push service doesn’t answer', async () => {
  const { setNotificationPromptAction } = await open();
  const enable = vi.fn<() => Promise<void>>(() => new Promise(() => {}));
  setNotificationPromptAction(enable, 'push');
  await pass(10_000);
  await act(async () => button()!.click());
  expect(enable).toHaveBeenCalled();
  await pass(5_000);
  expect(button()).toBeUndefined();
});

test('a question that was shown in another tab is not asked again', async () => {
  const { markWebPushPromptShown } = await open();
  markWebPushPromptShown();
  await pass(10_000);
  expect(button()).toBeUndefined();
});

test('no question is asked while an application form is open', async () => {
  const threshold = document.body.appendChild(document.createElement('main'));
  threshold.dataset['threshold'] = '';
  await open();
  await pass(10_000);
  expect(button()).toBeUndefined();
  threshold.remove();
  await pass(10_000);
  expect(button()).toBeDefined();
});

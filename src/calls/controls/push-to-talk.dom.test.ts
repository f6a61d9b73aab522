import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopShellBridge } from '#src/core/desktop/types.ts';
import { PUSH_TO_TALK_KEY } from '#src/core/names/storage-keys.ts';
import {
  bindingFromKeyEvent,
  configurePushToTalk,
  readPushToTalkSettings,
  savePushToTalkSettings,
} from './push-to-talk.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
});

const CAPS_LOCK = {
  code: 'CapsLock',
  label: 'Caps Lock',
  altKey: false,
  ctrlKey: false,
  metaKey: false,
  shiftKey: false,
};
const SPACE = { ...CAPS_LOCK, code: 'Space', label: 'Space' };

test.each([
  ['KeyK', 'k', { ctrlKey: true }, 'Ctrl + K', { ctrlKey: true }],
  ['KeyA', 'A', { shiftKey: true, altKey: true, metaKey: true }, 'Alt + Shift + Meta + A', { shiftKey: true }],
  ['ControlRight', 'Control', { ctrlKey: true }, 'Right Ctrl', { ctrlKey: false }],
  ['Numpad7', '7', {}, 'Numpad 7', {}],
  ['IntlBackslash', '<', {}, '<', {}],
  ['F13', '', {}, 'F13', {}],
])('bindingFromKeyEvent returns a readable label for %s', (code, key, held, label, kept) => {
  expect(bindingFromKeyEvent(new KeyboardEvent('keydown', { code, key, ...held }))).toMatchObject({ label, ...kept });
});

test('bindingFromKeyEvent returns undefined for a key that the system does not identify', () => {
  expect(bindingFromKeyEvent(new KeyboardEvent('keydown', { code: 'Unidentified' }))).toBeUndefined();
});

test.each([
  ['nothing', null],
  ['a list', '[1]'],
  ['a key without a label', JSON.stringify({ enabled: true, binding: { ...SPACE, label: '' } })],
  ['an incomplete key', JSON.stringify({ enabled: true, binding: { code: 'Space', label: 'Space' } })],
])('readPushToTalkSettings returns Caps Lock, disabled, if the storage contains %s', (_, stored) => {
  if (stored) localStorage.setItem(PUSH_TO_TALK_KEY, stored);
  expect(readPushToTalkSettings()).toEqual({ enabled: false, binding: CAPS_LOCK });
});

test('saved settings apply even if the storage is full', () => {
  vi.spyOn(Storage.prototype, 'setItem').mockImplementationOnce(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  savePushToTalkSettings({ enabled: true, binding: SPACE });
  expect(readPushToTalkSettings()).toEqual({ enabled: true, binding: SPACE });
});

test.each<[string, DesktopShellBridge, object]>([
  ['without the feature', {}, { supported: false, reason: 'This desktop build does not include push to talk.' }],
  [
    'that fails',
    { configurePushToTalk: () => Promise.reject(new Error('no portal')) },
    { supported: false, reason: 'The global push-to-talk shortcut could not be registered.', bindingLabel: 'Space' },
  ],
  [
    'that describes the shortcut',
    { configurePushToTalk: async () => ({ supported: true, backend: 'portal', bindingLabel: 'Press ctrl+k' }) },
    { supported: true, bindingLabel: 'ctrl + K' },
  ],
])('configurePushToTalk returns the status of a shell %s', async (_, shell, status) => {
  vi.stubGlobal('sarvikDesktop', shell);
  expect(await configurePushToTalk(SPACE)).toMatchObject(status);
});

import { afterEach, expect, test, vi } from 'vitest';
import { installPhoneShell } from '../native/scripted-phone-shell.ts';
import { canCopyImage } from './can-copy-image.ts';
import { copyImage, copyText, readClipboardText } from './clipboard.ts';

afterEach(() => vi.unstubAllGlobals());

test('on a phone, text is copied through the shell, and Android copies no images', async () => {
  const write = vi.fn<(options: object) => void>();
  const phone = installPhoneShell('android', { Clipboard: { write, read: () => ({}) } });
  await copyText('hello');
  expect(write).toHaveBeenCalledWith({ string: 'hello' });
  expect(await readClipboardText()).toBe('');
  expect(canCopyImage()).toBe(false);
  await expect(copyImage('https://a.example/x')).rejects.toThrow("isn't available on this platform.");
  phone.remove();
});

test('in a browser without a clipboard, each function rejects with a reason', async () => {
  vi.stubGlobal('navigator', {});
  await expect(copyText('x')).rejects.toThrow('Clipboard write is not available.');
  await expect(readClipboardText()).rejects.toThrow('Clipboard read is not available.');
  await expect(copyImage('https://a.example/x')).rejects.toThrow("Copying an image isn't available.");
});

// Copying and pasting. Every failure throws, so that the caller can show it; nothing is retried.
import { asDataUrl } from '../base64.ts';
import { isNativePlatform } from '../config/platform.ts';
import { nativePlugin } from '../native/native-plugin.ts';
import { canCopyImage, pageClipboard } from './can-copy-image.ts';

const phoneClipboard = nativePlugin<{
  write(options: { string: string } | { image: string }): Promise<void>;
  read(): Promise<{ value?: string }>;
}>('Clipboard');

export async function copyText(text: string): Promise<void> {
  if (isNativePlatform()) return phoneClipboard.write({ string: text });
  const clipboard = pageClipboard();
  if (!clipboard?.writeText) throw new Error('Clipboard write is not available.');
  await clipboard.writeText(text);
}

export async function readClipboardText(): Promise<string> {
  if (isNativePlatform()) return (await phoneClipboard.read()).value ?? '';
  const clipboard = pageClipboard();
  if (!clipboard?.readText) throw new Error('Clipboard read is not available.');
  return clipboard.readText();
}

export async function copyImage(url: string): Promise<void> {
  if (!canCopyImage()) {
    const place = isNativePlatform() ? ' on this platform' : '';
    throw new Error(`Copying an image isn't available${place}.`);
  }
  if (isNativePlatform()) return phoneClipboard.write({ image: await asDataUrl(await fetchImage(url)) });
  // Browsers allow clipboard writes only during the user's click, so the write starts before the image is loaded.
  const png = fetchImage(url).then(toPng);
  try {
    await pageClipboard()?.write?.([new ClipboardItem({ 'image/png': png })]);
  } catch (error) {
    await png; // If the image failed, its error says more than the clipboard's.
    throw error;
  }
}

async function fetchImage(url: string): Promise<Blob> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`Failed to fetch image: ${response.status}`);
  return response.blob();
}

async function toPng(image: Blob): Promise<Blob> {
  if (image.type === 'image/png') return image;
  const bitmap = await createImageBitmap(image);
  try {
    const canvas = document.createElement('canvas');
    canvas.width = bitmap.width;
    canvas.height = bitmap.height;
    const context = canvas.getContext('2d');
    if (!context) throw new Error('Could not get a 2D canvas context.');
    context.drawImage(bitmap, 0, 0);
    const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
    if (!png) throw new Error('Could not encode the image as PNG.');
    return png;
  } finally {
    bitmap.close();
  }
}

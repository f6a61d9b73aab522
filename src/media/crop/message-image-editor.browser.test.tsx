import '#src/styles/styles.css';
import { GIFEncoder } from 'gifenc';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { MessageImageEditor } from './message-image-editor.tsx';

const onConfirm = vi.fn<(photo: File) => void>();
const onCancel = vi.fn<() => void>();
afterEach(() => vi.clearAllMocks());

/** Red on its left half, blue on its right one. */
async function drawPhoto(type: string, right = 'blue', scale = 1): Promise<File> {
  const canvas = new OffscreenCanvas(200 * scale, 100 * scale);
  const context = canvas.getContext('2d')!;
  context.scale(scale, scale);
  context.fillStyle = 'red';
  context.fillRect(0, 0, 100, 100);
  context.fillStyle = right;
  context.fillRect(100, 0, 100, 100);
  return new File([await canvas.convertToBlob({ type })], 'roof.old.png', { type });
}

function drawGif(): File {
  const encoder = GIFEncoder();
  const palette = [
    [255, 0, 0],
    [0, 0, 255],
  ];
  for (const frame of [0, 1]) encoder.writeFrame(new Uint8Array(200 * 100).fill(frame), 200, 100, { palette });
  encoder.finish();
  return new File([encoder.bytes()], 'dance.gif', { type: 'image/gif' });
}

async function inspect(photo: File | undefined) {
  const bitmap = await createImageBitmap(photo!);
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  context.drawImage(bitmap, 0, 0);
  const colorAt = (x: number, y: number) => {
    const [red = 0, , blue = 0, opacity] = context.getImageData(x, y, 1, 1).data;
    return opacity === 0 ? 'clear' : red > blue ? 'red' : 'blue';
  };
  const { height, width } = bitmap;
  return { size: [width, height], first: colorAt(1, 1), last: colorAt(width - 2, height - 2) };
}

const button = (name: string) => page.getByRole('button', { name, exact: true });
const edit = (source: File) => render(<MessageImageEditor {...{ source, onCancel, onConfirm }} />);
async function apply(): Promise<File | undefined> {
  await button('Apply crop').click();
  await expect.poll(() => onConfirm.mock.calls.length).toBe(1);
  return onConfirm.mock.calls[0]?.[0];
}

test('an unchanged photo is returned as the original file', async () => {
  const photo = await drawPhoto('image/png');
  await edit(photo);
  for (let turn = 0; turn < 4; turn++) await button('Rotate').click();
  expect(await apply()).toBe(photo);
});

test('typing while the editor opens does not discard the photo, and Enter confirms it', async () => {
  const photo = await drawPhoto('image/png');
  await edit(photo);
  await expect.element(button('Apply crop')).toBeEnabled();
  await userEvent.keyboard('from the roof');
  expect(onCancel).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => onConfirm.mock.calls[0]?.[0]).toBe(photo);
});

test('the crop area can be changed by keyboard and pointer, and is returned as a new photo', async () => {
  await edit(await drawPhoto('image/png'));
  const edge = button('Resize left edge');
  (await edge.findElement()).focus();
  for (let step = 0; step < 5; step++) await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}');
  const stage = page.getByRole('group', { name: 'Crop selection' });
  const { height, width } = stage.element().getBoundingClientRect();
  // Changes the width of the frame from 150 pixels to 100.
  await userEvent.dragAndDrop(button('Resize right edge'), stage, {
    targetPosition: { x: (width * 2) / 3, y: height / 2 },
  });
  await button('Mirror').click();
  const photo = await apply();
  expect([photo?.name, photo?.type]).toEqual(['roof.old.jpg', 'image/jpeg']);
  const { first, last, size } = await inspect(photo);
  // The frame stays in place, while the photo below it is mirrored.
  expect([first, last]).toEqual(['blue', 'red']);
  expect(Math.abs(size[0]! - 100)).toBeLessThan(4);
});

test('a rotated photo swaps width and height and keeps its transparency', async () => {
  await edit(await drawPhoto('image/png', 'transparent'));
  await button('Rotate').click();
  const photo = await apply();
  expect(photo?.type).toBe('image/png');
  expect(await inspect(photo)).toEqual({ size: [100, 200], first: 'red', last: 'clear' });
});

test('a very large photo is previewed as a smaller copy, but cropped at full size', async () => {
  const photo = await drawPhoto('image/jpeg', 'blue', 16);
  await edit(photo);
  await page.getByRole('group', { name: 'Crop selection' }).findElement();
  const shown = () => document.querySelector<HTMLImageElement>('[role=dialog] img')?.naturalWidth;
  await expect.poll(shown).toBe(2_048);
  await button('Rotate').click();
  expect((await inspect(await apply())).size).toEqual([1_600, 3_200]);
});

test('a rotated GIF stays animated', async () => {
  await edit(drawGif());
  await button('Rotate').click();
  const photo = await apply();
  expect([photo?.name, photo?.type]).toEqual(['dance.gif', 'image/gif']);
  const decoder = new ImageDecoder({ data: await photo!.arrayBuffer(), type: 'image/gif' });
  await Promise.all([decoder.completed, decoder.tracks.ready]);
  expect(decoder.tracks.selectedTrack?.frameCount).toBe(2);
  const { image } = await decoder.decode({ frameIndex: 1 });
  expect([image.displayWidth, image.displayHeight]).toEqual([100, 200]);
});

test('a photo that can’t be decoded shows an error, and the editor can be closed', async () => {
  await edit(new File(['no picture'], 'broken.png', { type: 'image/png' }));
  await expect.element(page.getByRole('alert')).toHaveTextContent("Couldn't edit this photo");
  await expect.element(button('Apply crop')).toBeDisabled();
  await userEvent.keyboard('{Escape}');
  expect(onCancel).toHaveBeenCalledOnce();
});

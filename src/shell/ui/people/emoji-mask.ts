// Generates masks for avatars from emoji. Each is generated once and shared by all avatars with that emoji.
import { useSyncExternalStore } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { isAvatarShape } from './avatar-shape.ts';
import { isCanvasReadbackReliable } from './canvas-readback.ts';

const AVATAR_MASK_SIZE = 256;
const WORK_SIZE = AVATAR_MASK_SIZE * 1.5;
const OPAQUE_ALPHA = 25;
/** A joined emoji that is wider than this many single ones isn't supported by the font. */
const JOINED_WIDTH_LIMIT = 1.4;

const EMOJI_MASK_FONT =
  `${AVATAR_MASK_SIZE}px "OSTREL Twemoji Flags", "OSTREL Twemoji", "Apple Color Emoji", "Segoe UI Emoji", ` +
  '"Noto Color Emoji", "Twemoji Mozilla", "Android Emoji", serif';

/** Least recently used first. An empty string means that the emoji has no usable mask. */
const masks = new BoundedMap<string, string>(64);
const changes = new Listeners();
let fontLoad: Promise<void> | undefined;
let fontSettled = false;

/** Returns a PNG data URL or an empty string. Uses the currently available fonts; see `useEmojiMask`. */
function emojiMaskUrl(shape: string): string {
  if (!isAvatarShape(shape)) return '';
  const known = masks.get(shape);
  if (known === undefined && !isFontReady(shape)) void loadFont(shape);
  const mask = known ?? makeEmojiMask(shape);
  masks.renew(shape, mask);
  return mask;
}

/** Generates the mask again after the emoji font has loaded. Empty without a shape. */
export const useEmojiMask = (shape: string | undefined): string =>
  useSyncExternalStore(
    subscribe,
    () => emojiMaskUrl(shape ?? ''),
    () => '',
  );

const subscribe = (listener: () => void): Release => changes.subscribe(listener);

function isFontReady(emoji: string): boolean {
  if (fontSettled || typeof document === 'undefined' || !document.fonts?.check) return true;
  return document.fonts.check(EMOJI_MASK_FONT, emoji);
}

function loadFont(emoji: string): Promise<void> {
  const settle = () => {
    fontSettled = true;
    masks.clear();
    changes.notify();
  };
  return (fontLoad ??= document.fonts.load(EMOJI_MASK_FONT, emoji).then(settle, settle));
}

function makeEmojiMask(emoji: string): string {
  if (!isCanvasReadbackReliable()) return '';
  const work = createCanvas(WORK_SIZE);
  const mask = createCanvas(AVATAR_MASK_SIZE);
  if (!work || !mask) return '';
  work.font = EMOJI_MASK_FONT;
  work.textAlign = 'center';
  work.textBaseline = 'middle';
  work.fillText(joinable(work, emoji), WORK_SIZE / 2, WORK_SIZE / 2);
  const box = findOpaqueSquare(work.getImageData(0, 0, WORK_SIZE, WORK_SIZE).data, WORK_SIZE);
  if (!box) return '';
  mask.drawImage(work.canvas, box.x, box.y, box.size, box.size, 0, 0, AVATAR_MASK_SIZE, AVATAR_MASK_SIZE);
  // Makes all visible pixels white, because only the alpha channel matters.
  mask.globalCompositeOperation = 'source-in';
  mask.fillStyle = '#fff';
  mask.fillRect(0, 0, AVATAR_MASK_SIZE, AVATAR_MASK_SIZE);
  return mask.canvas.toDataURL('image/png');
}

function createCanvas(size: number): CanvasRenderingContext2D | null {
  if (typeof document === 'undefined') return null;
  const canvas = document.createElement('canvas');
  canvas.width = size;
  canvas.height = size;
  return canvas.getContext('2d', { willReadFrequently: true });
}

/** Returns only the first part of a joined emoji if the font doesn't support it and renders the parts side by side. */
function joinable(context: CanvasRenderingContext2D, emoji: string): string {
  const limit = context.measureText('😀').width * JOINED_WIDTH_LIMIT;
  const [first] = emoji.split('\u200d');
  return emoji.includes('\u200d') && context.measureText(emoji).width > limit ? first || emoji : emoji;
}

interface Square {
  readonly x: number;
  readonly y: number;
  readonly size: number;
}

/** The smallest square around all visible pixels; `undefined` if there are none. */
function findOpaqueSquare(rgba: Uint8ClampedArray, width: number): Square | undefined {
  let [left, right, top, bottom] = [Infinity, -1, Infinity, -1];
  for (let at = 3, pixel = 0; at < rgba.length; at += 4, pixel += 1) {
    if ((rgba[at] ?? 0) <= OPAQUE_ALPHA) continue;
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
  }
  if (right < 0) return undefined;
  const [boxWidth, boxHeight] = [right - left + 1, bottom - top + 1];
  const size = Math.max(boxWidth, boxHeight);
  const before = (start: number, extent: number) => Math.max(0, start - Math.floor((size - extent) / 2));
  return { x: before(left, boxWidth), y: before(top, boxHeight), size };
}

// An avatar can have the shape of an emoji instead of a circle. The emoji is part of the profile.
import type { CSSProperties } from 'react';

const MAX_SHAPE_LENGTH = 20;

/** 1 to 20 UTF-16 units with at least one character outside ASCII. */
export const isAvatarShape = (shape: unknown): shape is string =>
  typeof shape === 'string' && shape.length > 0 && shape.length <= MAX_SHAPE_LENGTH && /[^\0-\x7f]/.test(shape);

/** The shape in a profile, whose metadata is untrusted. */
export function getAvatarShape(metadata: object | undefined): string | undefined {
  const shape = (metadata as { shape?: unknown } | undefined)?.shape;
  return isAvatarShape(shape) ? shape : undefined;
}

// Drop shadows follow the avatar's outline, whereas a ring or border would be rectangular. Apply these styles to an
// element around the avatar.

const outline = (color: string, offsets: readonly (readonly [x: number, y: number])[]): CSSProperties => ({
  filter: offsets.map(([x, y]) => `drop-shadow(${x}px ${y}px 0 ${color})`).join(' '),
});

/** Separates a shaped avatar from its background. */
export const shapedAvatarGapStyle = outline('hsl(var(--background))', [
  [3, 0],
  [-3, 0],
  [0, 3],
  [0, -3],
]);

/** Shown while the person is speaking. */
export const shapedAvatarActiveStyle = outline('hsl(var(--success))', [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
  [1, 1],
  [1, -1],
  [-1, 1],
  [-1, -1],
]);

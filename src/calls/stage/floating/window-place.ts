// Where the user has put the small window of a call, stored on this device.
import { readLocal, readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { FLOATING_CALL_KEYS } from '#src/core/names/storage-keys.ts';
import { type Position, WINDOW_SHAPES } from './window-geometry.ts';

export type FloatingVariant = keyof typeof WINDOW_SHAPES;

export interface WindowPlace {
  readonly width: number;
  /** `undefined` until the user moves the window, which then stands in its default corner. */
  readonly position: Position | undefined;
}

export function loadWindowPlace(variant: FloatingVariant): WindowPlace {
  const keys = FLOATING_CALL_KEYS[variant];
  const width = Number.parseFloat(readLocal(keys.width) ?? '');
  const { x, y } = readLocalObject(keys.position) ?? {};
  return {
    width: Number.isFinite(width) ? width : WINDOW_SHAPES[variant].defaultWidth,
    position: typeof x === 'number' && typeof y === 'number' ? { x, y } : undefined,
  };
}

export function saveWindowPlace(variant: FloatingVariant, { width, position }: WindowPlace): void {
  const keys = FLOATING_CALL_KEYS[variant];
  writeLocal(keys.width, String(Math.round(width)));
  if (position) writeLocal(keys.position, JSON.stringify(position));
}

// The position of the crop frame, and how it follows the pointer. All values are in pixels of the rotated image.

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface CropRect extends Size {
  readonly x: number;
  readonly y: number;
}

export const CROP_HANDLES = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'] as const;
/** A corner or the middle of an edge, by compass direction. */
export type CropHandle = (typeof CROP_HANDLES)[number];

/** Clockwise, in degrees. */
export type Rotation = 0 | 90 | 180 | 270;

export const isOnItsSide = (rotation: Rotation): boolean => rotation === 90 || rotation === 270;

export const rotatedSize = ({ width, height }: Size, rotation: Rotation): Size =>
  isOnItsSide(rotation) ? { width: height, height: width } : { width, height };

/** The largest possible frame. `aspect` is width divided by height. */
export function centeredCrop(size: Size, aspect?: number): CropRect {
  const width = aspect ? Math.min(size.width, size.height * aspect) : size.width;
  const height = aspect ? width / aspect : size.height;
  return { x: (size.width - width) / 2, y: (size.height - height) / 2, width, height };
}

export const moveCrop = (crop: CropRect, dx: number, dy: number, bounds: Size): CropRect => ({
  ...crop,
  x: clamp(crop.x + dx, 0, bounds.width - crop.width),
  y: clamp(crop.y + dy, 0, bounds.height - crop.height),
});

/** With `aspect`, the opposite corner or edge stays in place. */
export function resizeCrop(
  crop: CropRect,
  handle: CropHandle,
  dx: number,
  dy: number,
  bounds: Size,
  aspect?: number,
  minSize = 1,
): CropRect {
  if (aspect) return resizeWithAspect(crop, handle, dx, dy, bounds, aspect, minSize);
  const [left, right] = moveEdges(crop.x, crop.width, sideOf(handle, 'w', 'e'), dx, bounds.width, minSize);
  const [top, bottom] = moveEdges(crop.y, crop.height, sideOf(handle, 'n', 's'), dy, bounds.height, minSize);
  return { x: left, y: top, width: right - left, height: bottom - top };
}

type Side = 'start' | 'end' | undefined;

const sideOf = (handle: CropHandle, start: string, end: string): Side =>
  handle.includes(start) ? 'start' : handle.includes(end) ? 'end' : undefined;

function moveEdges(
  start: number,
  size: number,
  side: Side,
  by: number,
  limit: number,
  minSize: number,
): [start: number, end: number] {
  const end = start + size;
  const least = Math.min(minSize, size);
  if (side === 'start') return [clamp(start + by, 0, end - least), end];
  if (side === 'end') return [start, clamp(end + by, start + least, limit)];
  return [start, end];
}

/** The point of the frame that stays in place, from 0 (start) to 1 (end). */
const anchorOf = (side: Side): number => (side === 'start' ? 1 : side === 'end' ? 0 : 0.5);

/** The largest size that a frame can have around its fixed point. */
function roomAt(position: number, anchor: number, limit: number): number {
  if (anchor === 0.5) return 2 * Math.min(position, limit - position);
  return anchor === 1 ? position : limit - position;
}

function resizeWithAspect(
  crop: CropRect,
  handle: CropHandle,
  dx: number,
  dy: number,
  bounds: Size,
  aspect: number,
  minSize: number,
): CropRect {
  const [across, along] = [sideOf(handle, 'w', 'e'), sideOf(handle, 'n', 's')];
  const [anchorX, anchorY] = [anchorOf(across), anchorOf(along)];
  const [fixedX, fixedY] = [crop.x + crop.width * anchorX, crop.y + crop.height * anchorY];
  const allowed = Math.min(roomAt(fixedX, anchorX, bounds.width), roomAt(fixedY, anchorY, bounds.height) * aspect);
  const byWidth = crop.width + (across === 'start' ? -dx : dx);
  const byHeight = (crop.height + (along === 'start' ? -dy : dy)) * aspect;
  const isByWidth = !along || (across !== undefined && Math.abs(dx) >= Math.abs(dy * aspect));
  const width = clamp(isByWidth ? byWidth : byHeight, Math.min(allowed, minSize * Math.max(1, aspect)), allowed);
  const height = width / aspect;
  return { x: fixedX - width * anchorX, y: fixedY - height * anchorY, width, height };
}

const clamp = (value: number, least: number, most: number): number => Math.min(Math.max(value, least), most);

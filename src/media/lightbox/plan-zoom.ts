// How an image is zoomed and moved. Positions are in pixels from the centre of the visible area.

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Zoom extends Point {
  readonly scale: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface ZoomSpace {
  /** Size of the image without zoom. */
  readonly image: Size;
  /** Size of the visible area. */
  readonly area: Size;
}

export const NO_ZOOM: Zoom = { scale: 1, x: 0, y: 0 };

const MAX_ZOOM = 8;
const TAP_ZOOM = 2.5;

/** An image that is larger than the visible area always fills it. A smaller one stays in the centre. */
export function clampZoom(zoom: Zoom, { image, area }: ZoomSpace): Zoom {
  const clamp = (pan: number, length: number, room: number) => {
    const most = Math.max(0, (length * zoom.scale - room) / 2);
    return Math.min(most, Math.max(-most, pan));
  };
  return {
    scale: zoom.scale,
    x: clamp(zoom.x, image.width, area.width),
    y: clamp(zoom.y, image.height, area.height),
  };
}

/** A double tap zooms in at its position, or resets the zoom. */
export function zoomByTap({ scale }: Zoom, tap: Point, space: ZoomSpace): Zoom {
  if (scale > 1) return NO_ZOOM;
  const pan = (distance: number) => -distance * (TAP_ZOOM - 1);
  return clampZoom({ scale: TAP_ZOOM, x: pan(tap.x), y: pan(tap.y) }, space);
}

export interface Fingers {
  readonly distance: number;
  readonly middle: Point;
}

/** `from`: the fingers when they touched the screen. `to`: the fingers now. */
export function zoomByPinch(start: Zoom, from: Fingers, to: Fingers, space: ZoomSpace): Zoom {
  const scale = limitScale((start.scale * to.distance) / from.distance);
  return clampZoom(
    { scale, x: start.x + to.middle.x - from.middle.x, y: start.y + to.middle.y - from.middle.y },
    space,
  );
}

export function zoomByWheel(zoom: Zoom, deltaY: number, space: ZoomSpace): Zoom {
  const scale = limitScale(zoom.scale * (deltaY < 0 ? 1.1 : 0.9));
  return scale === 1 ? NO_ZOOM : clampZoom({ ...zoom, scale }, space);
}

const limitScale = (scale: number): number => Math.min(MAX_ZOOM, Math.max(1, scale));

import { swallowClick } from './swallow-click.ts';

/**
 * For `onPointerDownOutside` of a layer that closes immediately. A finger's click comes when it lifts, and would hit what
 * the layer had covered or blocked.
 */
export function swallowTapOutside(event: CustomEvent<{ readonly originalEvent: PointerEvent }>): void {
  if (event.detail.originalEvent.pointerType === 'mouse') return;
  // Other handlers of this event may keep the layer open.
  queueMicrotask(() => !event.defaultPrevented && swallowClick());
}

import { LIGHTBOX_CONTENT } from '../../dom-attributes.ts';

/** While a lightbox is open, the gestures of messages are disabled. */
export const isLightboxOpen = (): boolean => document.querySelector(`[${LIGHTBOX_CONTENT}]`) !== null;

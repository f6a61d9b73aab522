import { LIGHTBOX_CONTENT } from '../../dom-attributes.ts';

/** While a viewer lies over the page, the gestures of messages rest. */
export const isLightboxOpen = (): boolean => document.querySelector(`[${LIGHTBOX_CONTENT}]`) !== null;

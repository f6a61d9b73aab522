'use no memo';

// The space of a card while its content loads. It is as high as the card was last time, so that the conversation doesn't
// move after a reload.
import { onlineManager } from '@tanstack/react-query';
import type { CSSProperties, RefCallback } from 'react';
import { linkPreviewUrl } from '#src/core/config/build-config.ts';
import type { AddressCoordinate } from '#src/core/nostr/nip19.ts';
import { rememberShownSize, shownSize } from '#src/core/media/shown-sizes.ts';

/** Cards with a fixed height: themes and emoji packs, magazines and their issues. Others have a few lines of text. */
const PLACES: Readonly<Record<number, string>> = {
  36767: 'h-52',
  30030: 'h-52',
  34609: 'h-81 touch:h-84',
  39731: 'h-89 touch:h-92',
};

export const addressTarget = ({ kind, pubkey, identifier }: AddressCoordinate): string =>
  `${kind}:${pubkey}:${identifier}`;

/** The row below an image that contains a character. */
export const characterTarget = (imageUrl: string): string => `character ${imageUrl}`;

const nameOf = (target: string): string => `card ${target}`;

export interface CardPlace {
  readonly className: string;
  readonly style?: CSSProperties;
}

/** Undefined if this device hasn't shown the card. */
export const shownCardHeight = (target: string): number | undefined => Number(shownSize(nameOf(target))) || undefined;

/** `target`: the URL, or the event's id or address. The kind determines the height of an event's card that is shown first. */
export function cardPlace(target: string, kind = 0): CardPlace {
  const height = shownCardHeight(target);
  return height
    ? { className: 'overflow-hidden', style: { height } }
    : { className: PLACES[kind] ?? 'h-27 touch:h-30' };
}

/**
 * Whether the page had no preview last time. For new links, this is expected if there is no preview service, and for all
 * links while the device is offline.
 */
export const isPlainLinkExpected = (url: string): boolean =>
  !onlineManager.isOnline() || (shownSize(nameOf(url)) ?? (linkPreviewUrl(url) ? '' : '0')) === '0';

export const rememberPlainLink = (url: string): void => rememberShownSize(nameOf(url), '0');

/** A ref for the loaded card. */
export const rememberCardHeight =
  (target: string): RefCallback<HTMLElement> =>
  (card) => {
    if (!card) return undefined;
    const observer = new ResizeObserver(() => {
      if (card.offsetHeight > 0) rememberShownSize(nameOf(target), String(card.offsetHeight));
    });
    observer.observe(card);
    return () => observer.disconnect();
  };

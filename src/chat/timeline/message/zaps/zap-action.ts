import type { ChatMessageProps } from '../types.ts';

/** Thanks the author with money; nothing where that can't be. */
export function zapAction(
  { event, identityOverride, isEditing, onZap }: ChatMessageProps,
  viewer: string | undefined,
): (() => void) | undefined {
  const isOffered = onZap && viewer && event.pubkey !== viewer && !identityOverride && !isEditing;
  return isOffered ? () => onZap(event) : undefined;
}

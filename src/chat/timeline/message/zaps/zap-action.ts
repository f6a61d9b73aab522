import type { ChatMessageProps } from '../types.ts';

/** Opens the dialog to zap the author; `undefined` if the author can't be zapped. */
export function zapAction(
  { event, identityOverride, isEditing, onZap }: ChatMessageProps,
  viewer: string | undefined,
): (() => void) | undefined {
  const isOffered = onZap && viewer && event.pubkey !== viewer && !identityOverride && !isEditing;
  return isOffered ? () => onZap(event) : undefined;
}

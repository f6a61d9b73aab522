import type { KeyboardEvent } from 'react';
import type { FormatKind } from './types.ts';

const FORMAT_SHORTCUTS: Readonly<Record<string, FormatKind>> = { b: 'bold', i: 'italic', u: 'underline', e: 'code' };
const FORMAT_SHIFT_SHORTCUTS: Readonly<Record<string, FormatKind>> = {
  x: 'strike',
  h: 'spoiler',
  '>': 'quote',
  '.': 'quote',
};

/** The format for a keyboard shortcut, with Ctrl or Cmd on every system. */
export function formatShortcut(event: KeyboardEvent): FormatKind | undefined {
  const { ctrlKey, metaKey, altKey, shiftKey, key, nativeEvent } = event;
  if (!(ctrlKey || metaKey) || altKey || nativeEvent.isComposing) return undefined;
  const shortcuts = shiftKey ? FORMAT_SHIFT_SHORTCUTS : FORMAT_SHORTCUTS;
  return Object.hasOwn(shortcuts, key.toLowerCase()) ? shortcuts[key.toLowerCase()] : undefined;
}

import { DIALOG_COLORS } from '../dialog-entries.ts';

/** The CSS colour. Themes define the values. */
export const dialogColor = (index: number, alpha = '1'): string => `hsl(var(--dialog-${index + 1}) / ${alpha})`;

/** The default colour of a dialog, the same on every device. */
export function colorOfDialogId(id: string): number {
  let hash = 0;
  for (let at = 0; at < id.length; at++) hash = (Math.imul(hash, 31) + id.charCodeAt(at)) >>> 0;
  return hash % DIALOG_COLORS;
}

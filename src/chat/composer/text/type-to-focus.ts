// A letter typed anywhere on the page goes into the composer.
import type { RefObject } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';

type FieldRef = RefObject<HTMLTextAreaElement | HTMLInputElement | null>;

const EDITABLE = 'input, textarea, select';
/** What fades away has given the page back. */
const TYPE_TO_FOCUS_BLOCKERS =
  ":is([role='dialog'], [role='alertdialog'], [role='menu'], [role='listbox']):not([data-state='closed'])";
/** Where the focus is seen, for browsers that can't tell. */
const NAVIGATION = "nav, [role='navigation'], [role='tree'], [role='treeitem'], a, button";

/** The newest last: it gets the letters. */
const fields: FieldRef[] = [];

/** Sends typed letters to a field while nothing else wants them, until released. */
export function registerTypeToFocus(field: FieldRef): Release {
  if (fields.length === 0) document.addEventListener('keydown', typeToFocusKeydown);
  fields.push(field);
  return () => {
    const index = fields.lastIndexOf(field);
    if (index >= 0) fields.splice(index, 1);
    if (fields.length === 0) document.removeEventListener('keydown', typeToFocusKeydown);
  };
}

/** Whether a composer may take the focus when its chat opens. A message that the address names has it instead. */
export const canAutoFocus = (field: HTMLElement | null): boolean =>
  field !== null &&
  !parseRoutePath(location.pathname)?.messageId &&
  !isAutoFocusBlocked(field) &&
  !focusVisibleElsewhere(field);

function isAutoFocusBlocked(field: HTMLElement | null): boolean {
  const active = document.activeElement;
  const isEditing = active instanceof HTMLElement && (active.isContentEditable || active.matches(EDITABLE));
  if (isEditing && active !== field) return true;
  const overlays = Array.from(document.querySelectorAll(TYPE_TO_FOCUS_BLOCKERS));
  if (overlays.some((overlay) => !field || !overlay.contains(field))) return true;
  if (!field) return false;
  if (field.closest('[inert]') || !isVisible(field)) return true;
  return document.fullscreenElement !== null && !document.fullscreenElement.contains(field);
}

/** A browser that can't tell is taken to show it. */
const isVisible = (field: Element): boolean =>
  typeof field.checkVisibility !== 'function' ||
  field.checkVisibility({ visibilityProperty: true, contentVisibilityAuto: true });

/** Whoever goes through the page by keyboard keeps their place. */
function focusVisibleElsewhere(field: HTMLElement): boolean {
  const active = document.activeElement;
  if (!active || active === document.body || active === document.documentElement || field.contains(active))
    return false;
  // Whoever has chosen from a menu has left it. What the new page hides loses the focus only after this frame.
  if (active.closest("[role='menu'][data-state='closed']") || !isVisible(active)) return false;
  try {
    return active.matches(':focus-visible');
  } catch {
    return active.closest(NAVIGATION) !== null;
  }
}

function typeToFocusKeydown(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey } = event;
  const isShortcut = metaKey || ((ctrlKey || altKey) && !event.getModifierState('AltGraph'));
  if (event.defaultPrevented || event.isComposing || isShortcut || key.length > 1) return;
  // Space presses a button and scrolls a list.
  const active = document.activeElement;
  if (key === ' ' && active && active !== document.body) return;
  const field = fields.at(-1)?.current;
  if (!field?.isConnected || field === active || field.disabled || field.readOnly) return;
  if (!isAutoFocusBlocked(field)) field.focus({ preventScroll: true });
}

// Characters typed anywhere on the page go to the composer.
import type { RefObject } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';

type FieldRef = RefObject<HTMLTextAreaElement | HTMLInputElement | null>;

const EDITABLE = 'input, textarea, select';
/** Overlays that are fading out no longer count. */
const TYPE_TO_FOCUS_BLOCKERS =
  ":is([role='dialog'], [role='alertdialog'], [role='menu'], [role='listbox']):not([data-state='closed'])";
/** Elements where the focus counts as visible in browsers without `:focus-visible`. */
const NAVIGATION = "nav, [role='navigation'], [role='tree'], [role='treeitem'], a, button";

/** The newest field is last and receives the characters. */
const fields: FieldRef[] = [];

/** Sends typed characters to a field, unless another element needs them, until released. */
export function registerTypeToFocus(field: FieldRef): Release {
  if (fields.length === 0) document.addEventListener('keydown', typeToFocusKeydown);
  fields.push(field);
  return () => {
    const index = fields.lastIndexOf(field);
    if (index >= 0) fields.splice(index, 1);
    if (fields.length === 0) document.removeEventListener('keydown', typeToFocusKeydown);
  };
}

/**
 * Whether a composer may take the focus when its chat opens. If the URL names a message, that gets the focus instead.
 */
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

/** Browsers that can't check visibility are assumed to show the field. */
const isVisible = (field: Element): boolean =>
  typeof field.checkVisibility !== 'function' ||
  field.checkVisibility({ visibilityProperty: true, contentVisibilityAuto: true });

/** Keyboard users keep their position on the page. */
function focusVisibleElsewhere(field: HTMLElement): boolean {
  const active = document.activeElement;
  if (!active || active === document.body || active === document.documentElement || field.contains(active))
    return false;
  // Choosing an item closes the menu, so its focus doesn't count. Elements that the new page hides lose the focus only
  // after this frame.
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
  // The space key presses buttons and scrolls lists.
  const active = document.activeElement;
  if (key === ' ' && active && active !== document.body) return;
  const field = fields.at(-1)?.current;
  if (!field?.isConnected || field === active || field.disabled || field.readOnly) return;
  if (!isAutoFocusBlocked(field)) field.focus({ preventScroll: true });
}

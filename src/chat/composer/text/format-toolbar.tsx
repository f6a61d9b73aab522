import { Bold, Code, EyeOff, Italic, Quote, Strikethrough, Underline, type LucideIcon } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import type { Release } from '#src/core/contracts/release.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { caretCoordinates } from '../complete/caret-coordinates.ts';
import { activeFormats } from './format/toggle-format.ts';
import type { FormatKind, SelectedText } from './format/types.ts';
import type { RichText } from './use-rich-text.ts';

interface ToolbarButton {
  readonly kind: FormatKind;
  readonly label: { readonly id: string; readonly defaultMessage: string };
  readonly keys: string;
  readonly Icon: LucideIcon;
}

const LABEL = { id: 'formatToolbar.label', defaultMessage: 'Text formatting' };
const FORMAT_TOOLBAR_BUTTONS: readonly ToolbarButton[] = [
  { kind: 'bold', label: { id: 'formatToolbar.bold', defaultMessage: 'Bold' }, keys: 'B', Icon: Bold },
  { kind: 'italic', label: { id: 'formatToolbar.italic', defaultMessage: 'Italic' }, keys: 'I', Icon: Italic },
  {
    kind: 'underline',
    label: { id: 'formatToolbar.underline', defaultMessage: 'Underline' },
    keys: 'U',
    Icon: Underline,
  },
  {
    kind: 'strike',
    label: { id: 'formatToolbar.strikethrough', defaultMessage: 'Strikethrough' },
    keys: 'Shift+X',
    Icon: Strikethrough,
  },
  { kind: 'code', label: { id: 'formatToolbar.code', defaultMessage: 'Code' }, keys: 'E', Icon: Code },
  { kind: 'spoiler', label: { id: 'formatToolbar.spoiler', defaultMessage: 'Spoiler' }, keys: 'Shift+H', Icon: EyeOff },
  { kind: 'quote', label: { id: 'formatToolbar.quote', defaultMessage: 'Quote' }, keys: 'Shift+>', Icon: Quote },
];

const GAP = 6;
/** Above a selection on a touch screen, the system shows its own toolbar. */
const TOUCH_TOOLBAR_GAP = 52;
const BAR_HEIGHT = 48;
const BAR_PADDING = 8;
const BUTTON_WIDTH = 34;
const TOUCH_BUTTON_WIDTH = 46;
const WINDOW_EDGE = 8;

interface ToolbarState {
  readonly top: number;
  readonly left: number;
  /** Whether `top` is the bar's bottom edge instead of its top edge. */
  readonly above: boolean;
  readonly active: ReadonlySet<FormatKind>;
}

const formatsOf = ({ text, start, end }: SelectedText) => activeFormats(text, start, end);

/** A toolbar at the selection to format it. It never takes the focus, so several formats can be applied in a row. */
export function FormatToolbar({ rich }: { readonly rich: RichText }) {
  const { formatMessage } = useAppIntl();
  const [state, setState] = useState<ToolbarState>();
  const isTouch = useIsCoarsePointer();
  const { textareaRef, handle } = rich;

  const update = useEffectEvent((isPressed: boolean) => {
    const field = textareaRef.current;
    const isShown =
      field && !isPressed && document.activeElement === field && field.selectionStart < field.selectionEnd;
    const next = isShown ? { ...placeToolbar(field, isTouch), active: formatsOf(handle.selectedText()) } : undefined;
    setState((current) => (sameToolbarState(current, next) ? current : next));
  });
  useEffect(() => (textareaRef.current ? watchSelection(textareaRef.current, update) : undefined), [textareaRef]);

  if (!state) return null;
  const { top, left, above, active } = state;
  const prefix = /Mac|iPhone|iPad/.test(navigator.userAgent) ? '⌘' : 'Ctrl+';
  return createPortal(
    <div
      className="lift pointer-events-auto fixed z-300"
      style={{ top, left, translate: above ? '0 -100%' : undefined }}
    >
      <div
        role="toolbar"
        aria-label={formatMessage(LABEL)}
        data-format-toolbar=""
        className="cut frame flex gap-0.5 bg-popover p-1"
      >
        {FORMAT_TOOLBAR_BUTTONS.map(({ kind, label, keys, Icon }) => (
          <button
            key={kind}
            type="button"
            tabIndex={-1}
            aria-label={formatMessage(label)}
            aria-pressed={active.has(kind)}
            title={`${formatMessage(label)} (${prefix}${keys})`}
            className="icon-btn"
            onPointerDown={(event) => {
              event.preventDefault();
              handle.format(kind);
            }}
            // Screen readers click without pointer events.
            onClick={(event) => event.detail === 0 && handle.format(kind)}
          >
            <Icon className="size-4" />
          </button>
        ))}
      </div>
    </div>,
    document.body,
  );
}

function sameToolbarState(first: ToolbarState | undefined, second: ToolbarState | undefined): boolean {
  if (!first || !second) return first === second;
  return (
    first.top === second.top &&
    first.left === second.left &&
    first.above === second.above &&
    first.active.size === second.active.size &&
    [...first.active].every((kind) => second.active.has(kind))
  );
}

/** Above the first selected line, or below the last one if there is no room above. */
function placeToolbar(field: HTMLTextAreaElement, isTouch: boolean): Omit<ToolbarState, 'active'> {
  const box = field.getBoundingClientRect();
  const lineHeight = Number.parseFloat(getComputedStyle(field).lineHeight) || 20;
  const lineTop = (caretTop: number) => Math.max(box.top, Math.min(box.top + caretTop, box.bottom - lineHeight));
  const start = caretCoordinates(field, field.selectionStart);
  const gap = isTouch ? TOUCH_TOOLBAR_GAP : GAP;
  const top = lineTop(start.top) - gap;
  const above = top - BAR_HEIGHT > WINDOW_EDGE;
  const below = () => lineTop(caretCoordinates(field, field.selectionEnd).top) + lineHeight + GAP;
  const width = FORMAT_TOOLBAR_BUTTONS.length * (isTouch ? TOUCH_BUTTON_WIDTH : BUTTON_WIDTH) + BAR_PADDING;
  const left = Math.min(box.left + start.left - WINDOW_EDGE, window.innerWidth - width - WINDOW_EDGE);
  return { top: Math.round(above ? top : below()), left: Math.round(Math.max(WINDOW_EDGE, left)), above };
}

/** Reports possible changes of the selection, at most once per frame, and whether the pointer is still down. */
function watchSelection(field: HTMLTextAreaElement, onChange: (isPressed: boolean) => void): Release {
  const stop = new AbortController();
  const { signal } = stop;
  let isPressed = false;
  let frame = 0;
  const schedule = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => onChange(isPressed));
  };
  const press = (pressed: boolean) => () => {
    if (isPressed === pressed) return;
    isPressed = pressed;
    schedule();
  };
  for (const type of ['select', 'keyup', 'input', 'focus', 'blur', 'scroll']) {
    field.addEventListener(type, schedule, { signal });
  }
  field.addEventListener('pointerdown', press(true), { signal });
  window.addEventListener('pointerup', press(false), { signal });
  window.addEventListener('pointercancel', press(false), { signal });
  window.addEventListener('resize', schedule, { signal });
  document.addEventListener('selectionchange', schedule, { signal });
  return () => {
    cancelAnimationFrame(frame);
    stop.abort();
  };
}

import { GripVertical, X } from 'lucide-react';
import { useRef, type KeyboardEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { usePressDrag } from '#src/shell/gestures/use-press-drag.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { effectiveShortcode, moveRow, sanitizeShortcode, type PackRow } from './pack-draft.ts';

const MESSAGES = messageDescriptorMap({
  move: {
    id: 'emojiPackDialog.moveEmoji',
    defaultMessage:
      '{named, select, true {Move {code}. Use the arrow keys, or drag.} other {Move emoji. Use the arrow keys, or drag.}}',
  },
  remove: {
    id: 'emojiPackDialog.removeEmoji',
    defaultMessage: '{named, select, true {Remove {code}} other {Remove emoji}}',
  },
  label: { id: 'emojiPackDialog.shortcodeLabel', defaultMessage: 'Emoji shortcode' },
  placeholder: { id: 'emojiPackDialog.shortcodePlaceholder', defaultMessage: 'shortcode' },
});

export interface EmojiRowsProps {
  readonly rows: readonly PackRow[];
  /** Ids of rows whose shortcode is missing or used twice. */
  readonly faulty: ReadonlySet<string>;
  readonly disabled: boolean;
  readonly onChange: (edit: (rows: readonly PackRow[]) => readonly PackRow[]) => void;
}

/** The emoji of a pack, which can be sorted by dragging and with the arrow keys. */
export function EmojiRows({ rows, faulty, disabled, onChange }: EmojiRowsProps) {
  const { formatMessage } = useAppIntl();
  const list = useRef<HTMLElement>(null);
  const before = useRef(rows);
  const drag = usePressDrag<string>({
    containerRef: list,
    pickupOnMove: 'all',
    onPickup: () => (before.current = rows),
    onAim: (id, _, y) => {
      const others = [...(list.current?.children ?? [])].filter(
        (row) => row instanceof HTMLElement && row.dataset['row'] !== id,
      );
      const place = others.filter((row) => middleOf(row) < y).length;
      onChange((current) => moveRow(current, id, place));
    },
    onDrop: () => {},
    onAbort: () => onChange(() => before.current),
  });
  const canMove = rows.length > 1 && !disabled;
  const moveByKey = (id: string, at: number) => (event: KeyboardEvent) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step || !canMove) return;
    event.preventDefault();
    onChange((current) => moveRow(current, id, at + step));
  };

  return (
    <ul
      ref={drag.attachContainer}
      className="max-h-64 overflow-y-auto overscroll-contain rounded-lg border border-line"
    >
      {rows.map((row, at) => {
        const code = effectiveShortcode(row);
        const names = { named: String(code !== ''), code };
        return (
          <li
            key={row.id}
            data-row={row.id}
            className={cn('flex items-center gap-2 px-1 py-1', drag.source === row.id && 'bg-wash-2')}
          >
            <IconButton
              label={formatMessage(MESSAGES.move, names)}
              tabIndex={canMove ? 0 : -1}
              className={cn('touch-none', canMove ? 'cursor-grab' : 'opacity-40')}
              onPointerDown={canMove ? drag.begin(row.id) : undefined}
              onKeyDown={moveByKey(row.id, at)}
            >
              <GripVertical />
            </IconButton>
            <span className="grid size-8 flex-none place-items-center">
              {row.url ? (
                <CustomEmojiImage name={code} url={row.url} className="size-8 object-contain" />
              ) : (
                <Spinner className="size-4" />
              )}
            </span>
            <label
              className="field min-w-0 flex-1 gap-0.5 px-2.5 font-mono"
              data-invalid={faulty.has(row.id) || undefined}
            >
              <span aria-hidden>:</span>
              <input
                aria-label={formatMessage(MESSAGES.label)}
                aria-invalid={faulty.has(row.id)}
                value={row.shortcode}
                placeholder={formatMessage(MESSAGES.placeholder)}
                spellCheck={false}
                autoCapitalize="none"
                autoComplete="off"
                className="min-w-0 flex-1 bg-transparent outline-none"
                onChange={({ currentTarget }) => {
                  const shortcode = sanitizeShortcode(currentTarget.value);
                  onChange((current) => current.map((each) => (each.id === row.id ? { ...each, shortcode } : each)));
                }}
              />
              <span aria-hidden>:</span>
            </label>
            <IconButton
              label={formatMessage(MESSAGES.remove, names)}
              onClick={() => onChange((current) => current.filter(({ id }) => id !== row.id))}
            >
              <X />
            </IconButton>
          </li>
        );
      })}
    </ul>
  );
}

function middleOf(row: Element): number {
  const { top, height } = row.getBoundingClientRect();
  return top + height / 2;
}

import { useEffect, useEffectEvent, useRef, useState, type CSSProperties, type PointerEvent } from 'react';
import { SELF_HOSTING_ARTICLE } from '#src/core/config/deployment.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { PixelArt } from './scene/pixels.tsx';
import { GLOVE } from './scene/sprites.ts';

const QUIT = { id: 'gameOver.quit', defaultMessage: 'Quit' };

/** The dove has landed by then. */
const MENU_AFTER_MS = 10_000;

/** The keyboard controls it like in an old game, wherever on the screen the focus is. */
export function GameOverMenu() {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const menu = useRef<HTMLUListElement>(null);
  const [highlighted, setHighlighted] = useState(0);
  const [isActive, setIsActive] = useState(false);

  useEffect(() => {
    const timer = setTimeout(() => setIsActive(true), MENU_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);

  const focusItem = useEffectEvent((at: number) => itemsOf(menu.current).at(at)?.focus({ preventScroll: true }));
  const begin = useEffectEvent(() => {
    if (isFreeFor(menu.current, document.activeElement)) focusItem(highlighted);
  });
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, target } = event;
    if (defaultPrevented || altKey || ctrlKey || metaKey || !isFreeFor(menu.current, target)) return;
    const items = itemsOf(menu.current);
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      event.preventDefault();
      focusItem((highlighted + (key === 'ArrowDown' ? 1 : items.length - 1)) % items.length);
    } else if ((key === 'Enter' || key === ' ') && !items.some((item) => item === target)) {
      event.preventDefault();
      items[highlighted]?.click();
    }
  });
  useEffect(() => {
    if (!isActive) return undefined;
    begin();
    const onKeyDown = (event: KeyboardEvent) => press(event);
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [isActive]);

  const itemProps = (at: number) => ({
    className: ITEM,
    onFocus: () => setHighlighted(at),
    onPointerEnter: ({ currentTarget }: PointerEvent<HTMLElement>) => {
      setHighlighted(at);
      // Enter activates the focused item, so that must be the highlighted one.
      if (menu.current?.contains(document.activeElement)) currentTarget.focus({ preventScroll: true });
    },
  });
  return (
    <ul
      ref={menu}
      data-waiting={isActive ? undefined : ''}
      className="game-over-menu grid w-[min(15rem,64vw)] gap-4 text-base font-bold"
    >
      <li className="relative" style={toneOf(highlighted === 0)}>
        <Trimmings isHighlighted={highlighted === 0} />
        <a href={SELF_HOSTING_ARTICLE} target="_blank" rel="noopener noreferrer" {...itemProps(0)}>
          {formatMessage(COMMON_MESSAGES.continue)}
        </a>
      </li>
      <li className="relative" style={toneOf(highlighted === 1)}>
        <Trimmings isHighlighted={highlighted === 1} />
        <button type="button" onClick={() => void navigate('/')} {...itemProps(1)}>
          {formatMessage(QUIT)}
        </button>
      </li>
    </ul>
  );
}

const ITEM =
  'relative block w-full cursor-pointer rounded-full border-2 border-(--tone) bg-black/60 px-6 py-2.5 text-center text-white shadow-[0_0_1rem_var(--halo)] outline-none';

const toneOf = (isHighlighted: boolean) =>
  ({
    '--tone': isHighlighted ? 'hsl(var(--primary))' : 'hsl(var(--accent2, 180 90% 55%))',
    '--halo': isHighlighted ? 'hsl(var(--primary) / 0.6)' : 'transparent',
  }) as CSSProperties;

const LINE = 'absolute top-1/2 h-px w-[min(10rem,45vw)] from-(--tone) to-transparent';

const Trimmings = ({ isHighlighted }: { readonly isHighlighted: boolean }) => (
  <span aria-hidden className="pointer-events-none">
    <span className={`${LINE} right-full bg-linear-to-l ${isHighlighted ? '' : 'opacity-60'}`} />
    <span className={`${LINE} left-full bg-linear-to-r ${isHighlighted ? '' : 'opacity-60'}`} />
    {isHighlighted && (
      <>
        <span className="absolute top-1/2 right-0 z-10 size-3 translate-x-1/2 -translate-y-1/2 rounded-full bg-white shadow-[0_0_0.75rem_0.25rem_var(--tone)]" />
        <span className="absolute top-1/2 right-full z-10 mr-1.5 w-10 -translate-y-1/2">
          <PixelArt sprite={GLOVE} className="game-over-glove block w-full" />
        </span>
      </>
    )}
  </span>
);

const itemsOf = (menu: Element | null): HTMLElement[] => [...(menu?.querySelectorAll<HTMLElement>('a, button') ?? [])];

/**
 * Whether key presses may control the menu. If another button, a text field or a dialog has the focus, they are meant
 * for that.
 */
function isFreeFor(menu: Element | null, focused: EventTarget | null): boolean {
  if (!menu || menu.closest('[inert]')) return false;
  return !(focused instanceof Node) || focused.contains(menu) || menu.contains(focused);
}

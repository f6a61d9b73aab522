import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { Release } from '#src/core/contracts/release.ts';
import type { RichText } from '../use-rich-text.ts';
import { computePaintPieces, type MeasuredLines, type PaintPiece } from './paint-pieces.ts';
import { copyFieldGeometry, writeMirrorLines, type MirrorLine } from './text-mirror.ts';

export interface PaintedText {
  readonly overlayRef: RefObject<HTMLDivElement | null>;
  /** Scrolls with the text area and contains the next two elements. */
  readonly mirrorRef: RefObject<HTMLDivElement | null>;
  readonly linesRef: RefObject<HTMLDivElement | null>;
  readonly layerRef: RefObject<HTMLDivElement | null>;
  /** Undefined until the text has been measured; until then the text area shows its own letters. */
  readonly pieces: readonly PaintPiece[] | undefined;
}

const NOTHING: readonly PaintPiece[] = [];

/** Paints the visible text of the text area, and half a view more above and below. */
export function usePaintedText({ textareaRef, model }: RichText): PaintedText {
  const overlayRef = useRef<HTMLDivElement>(null);
  const mirrorRef = useRef<HTMLDivElement>(null);
  const linesRef = useRef<HTMLDivElement>(null);
  const layerRef = useRef<HTMLDivElement>(null);
  const mirrored = useRef<readonly MirrorLine[]>([]);
  const measured = useRef<MeasuredLines>(new WeakMap());
  const paintedTo = useRef({ top: 0, bottom: 0 });
  const [pieces, setPieces] = useState<readonly PaintPiece[]>();
  // An empty text box needs no painting, and measuring it would delay a chat that is opening.
  const [isUsed, setIsUsed] = useState(false);
  if (!isUsed && model.display !== '') setIsUsed(true);

  const paint = useEffectEvent(() => {
    const field = textareaRef.current;
    if (!field || !mirrorRef.current || !linesRef.current || !layerRef.current) return;
    mirrored.current = writeMirrorLines(linesRef.current, mirrored.current, model.display);
    // The mirror wraps its lines like the text area only if it has a scroll bar, too.
    mirrorRef.current.style.overflowY = field.scrollHeight > field.clientHeight ? 'scroll' : 'hidden';
    // The first letters determine the direction, and with it the side of the scroll bar.
    mirrorRef.current.style.direction = getComputedStyle(field).direction;
    mirrorRef.current.scrollTop = field.scrollTop;
    const { scrollTop, clientHeight } = field;
    paintedTo.current = { top: scrollTop - clientHeight / 2, bottom: scrollTop + clientHeight * 1.5 };
    setPieces(computePaintPieces(model, mirrored.current, layerRef.current, paintedTo.current, measured.current));
  });

  const measure = useEffectEvent(() => {
    if (!textareaRef.current || !overlayRef.current || !mirrorRef.current) return;
    copyFieldGeometry(textareaRef.current, overlayRef.current, mirrorRef.current);
    measured.current = new WeakMap();
    paint();
  });

  const followScroll = useEffectEvent(() => {
    const field = textareaRef.current;
    if (!field || !mirrorRef.current) return;
    mirrorRef.current.scrollTop = field.scrollTop;
    const { top, bottom } = paintedTo.current;
    if (field.scrollTop < top || field.scrollTop + field.clientHeight > bottom) flushSync(paint);
  });

  useLayoutEffect(() => {
    if (isUsed) measure();
  }, [isUsed]);
  useLayoutEffect(() => {
    if (isUsed) paint();
  }, [isUsed, model]);
  useEffect(() => {
    const field = textareaRef.current;
    if (!field || !isUsed) return undefined;
    field.addEventListener('scroll', followScroll);
    const stopWatching = watchFieldGeometry(field, () => flushSync(measure));
    return () => {
      field.removeEventListener('scroll', followScroll);
      stopWatching();
    };
  }, [isUsed, textareaRef]);
  return { overlayRef, mirrorRef, linesRef, layerRef, pieces: isUsed ? pieces : NOTHING };
}

/** Reports everything that can move the letters of a text area without changing its text. */
function watchFieldGeometry(field: HTMLTextAreaElement, onChange: () => void): Release {
  let { font } = getComputedStyle(field);
  const compareFont = () => {
    const next = getComputedStyle(field).font;
    if (next === font) return;
    font = next;
    onChange();
  };
  const resizes = new ResizeObserver(onChange);
  resizes.observe(field);
  // The theme and the text size are set on the root element.
  const themes = new MutationObserver(compareFont);
  themes.observe(document.documentElement, { attributeFilter: ['style', 'class'] });
  window.addEventListener('resize', onChange);
  document.fonts.addEventListener('loadingdone', onChange);
  return () => {
    resizes.disconnect();
    themes.disconnect();
    window.removeEventListener('resize', onChange);
    document.fonts.removeEventListener('loadingdone', onChange);
  };
}

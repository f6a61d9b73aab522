import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { Release } from '#src/core/contracts/release.ts';
import type { RichText } from '../use-rich-text.ts';
import { computePaintPieces, type MeasuredLines, type PaintPiece } from './paint-pieces.ts';
import { copyFieldGeometry, writeMirrorLines, type MirrorLine } from './text-mirror.ts';

export interface PaintedText {
  readonly overlayRef: RefObject<HTMLDivElement | null>;
  /** Scrolls with the text area and holds the next two. */
  readonly mirrorRef: RefObject<HTMLDivElement | null>;
  readonly linesRef: RefObject<HTMLDivElement | null>;
  readonly layerRef: RefObject<HTMLDivElement | null>;
  /** Undefined until what is written has been measured; until then it shows its own letters. */
  readonly pieces: readonly PaintPiece[] | undefined;
}

const NOTHING: readonly PaintPiece[] = [];

/** Paints what the text area shows, as far as it can be seen, and half as much above and below. */
export function usePaintedText({ textareaRef, model }: RichText): PaintedText {
  const overlayRef = useRef<HTMLDivElement>(null);
  const mirrorRef = useRef<HTMLDivElement>(null);
  const linesRef = useRef<HTMLDivElement>(null);
  const layerRef = useRef<HTMLDivElement>(null);
  const mirrored = useRef<readonly MirrorLine[]>([]);
  const measured = useRef<MeasuredLines>(new WeakMap());
  const paintedTo = useRef({ top: 0, bottom: 0 });
  const [pieces, setPieces] = useState<readonly PaintPiece[]>();
  // Where nothing is written there is nothing to paint, and measuring would hold up the chat that opens.
  const [isUsed, setIsUsed] = useState(false);
  if (!isUsed && model.display !== '') setIsUsed(true);

  const paint = useEffectEvent(() => {
    const field = textareaRef.current;
    if (!field || !mirrorRef.current || !linesRef.current || !layerRef.current) return;
    mirrored.current = writeMirrorLines(linesRef.current, mirrored.current, model.display);
    // Only with a scroll bar of its own does the mirror break its lines where the text area does.
    mirrorRef.current.style.overflowY = field.scrollHeight > field.clientHeight ? 'scroll' : 'hidden';
    // The first letters decide it, and with it on which side the scroll bar is.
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

/** Reports whatever can move the letters of a text area without changing its text. */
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
  // The theme and the text size are set on the root.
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

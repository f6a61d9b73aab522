import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { caretCoordinates } from '../../complete/caret-coordinates.ts';
import { renderComposer } from '../composer.fixture.tsx';

const pieces = () => Array.from(document.querySelectorAll<HTMLElement>('.rt-piece'));
const nextFrames = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));

/** Pieces whose last letter isn't where the text area has it. An italic letter may deviate by three pixels. */
function misplaced(field: HTMLTextAreaElement): string[] {
  const box = field.getBoundingClientRect();
  return pieces().flatMap((piece) => {
    const text = piece.firstChild as Text;
    const letter = document.createRange();
    letter.setStart(text, text.length - 1);
    const { left, top } = letter.getBoundingClientRect();
    const caret = caretCoordinates(field, Number(piece.dataset.at) + text.length - 1);
    const [x, y] = [left - box.left - caret.left, top - box.top - caret.top];
    return Math.abs(x) < 3 && Math.abs(y) < 2 ? [] : [`${piece.textContent} is off by ${x},${y}`];
  });
}

/** The painted text within the visible part of the text area. */
const visibleText = (field: HTMLTextAreaElement) => {
  const { top, bottom } = field.getBoundingClientRect();
  const isVisible = (piece: HTMLElement) => {
    const box = piece.getBoundingClientRect();
    return box.top >= top - 1 && box.bottom <= bottom + 1;
  };
  return pieces()
    .filter(isVisible)
    .map((piece) => piece.textContent)
    .join('');
};

test('painted text aligns with the text area, also after typing, resizing and a larger font', async () => {
  const text = `Plain words that are long enough to wrap **in the middle of a bold passage which goes on** and _on_.\n> quoted\n\tindented \`code\` ${'x'.repeat(90)}\n\nend`;
  const { field } = await renderComposer({ text, rows: 12 });
  await document.fonts.ready;
  await expect.poll(() => pieces().length).toBeGreaterThan(10);
  expect(misplaced(field)).toEqual([]);
  expect(visibleText(field).replace(/\s/g, '')).toBe(text.replace(/\s/g, ''));
  field.focus();
  field.setSelectionRange(5, 5);
  await userEvent.keyboard(' more');
  expect(misplaced(field)).toEqual([]);
  (field.closest('.rounded-lg') as HTMLElement).style.width = '333px';
  await nextFrames();
  expect(misplaced(field)).toEqual([]);
  document.documentElement.style.setProperty('--font-scale', '1.3');
  await nextFrames();
  expect(misplaced(field)).toEqual([]);
  document.documentElement.style.removeProperty('--font-scale');
});

test('a wrapped line keeps its first letter if a range begins with an empty rectangle', async () => {
  const getClientRects = Object.getOwnPropertyDescriptor(Range.prototype, 'getClientRects')!.value as (
    this: Range,
  ) => DOMRectList;
  const rectOf = (node: Node, at: number) => {
    const letter = document.createRange();
    letter.setStart(node, at);
    letter.setEnd(node, at + 1);
    return getClientRects.call(letter)[0];
  };
  // Imitates WebKit.
  vi.spyOn(Range.prototype, 'getClientRects').mockImplementation(function (this: Range) {
    const rects = Array.from(getClientRects.call(this));
    const { startContainer: node, startOffset: at } = this;
    const before = node instanceof Text && at > 0 ? rectOf(node, at - 1) : undefined;
    const isAfterBreak = before && rects[0] && before.bottom <= rects[0].top + 1;
    if (isAfterBreak) rects.unshift(new DOMRect(before.right, before.top, 0, before.height));
    return rects as unknown as DOMRectList;
  });
  const { field } = await renderComposer({ text: 'Plain words that wrap **and bold ones** '.repeat(9), rows: 12 });
  await document.fonts.ready;
  await expect.poll(() => pieces().length).toBeGreaterThan(10);
  vi.restoreAllMocks();
  expect(misplaced(field)).toEqual([]);
});

test('only the visible part of a long text is painted', async () => {
  const text = Array.from({ length: 1_000 }, (_, line) => `line ${line} **with** some words`).join('\n');
  const { field } = await renderComposer({ text });
  expect(pieces().length).toBeLessThan(100);
  field.scrollTop = field.scrollHeight / 2;
  await nextFrames();
  expect(visibleText(field)).toMatch(/line 50\d \*\*with\*\*/);
  field.scrollTop = field.scrollHeight;
  await nextFrames();
  expect(visibleText(field)).toMatch(/line 999 \*\*with\*\* some words$/);
  expect(misplaced(field)).toEqual([]);
});

test('right-to-left text is painted from the right edge', async () => {
  const { field } = await renderComposer({ text: 'שלום **עולם** abc' });
  const { right } = field.getBoundingClientRect();
  expect([pieces()[0]?.textContent, pieces()[0]?.dir]).toEqual(['שלום ', 'rtl']);
  await expect.poll(() => right - (pieces()[0]?.getBoundingClientRect().right ?? 0)).toBeLessThan(9);
  const lefts = pieces().map((piece) => piece.getBoundingClientRect().left);
  expect(lefts).toEqual(lefts.toSorted((one, other) => other - one));
});

test('custom emoji keep their elements while text is typed before them', async () => {
  const { field } = await renderComposer({ text: ':a: and :a:', emojiUrl: () => 'https://emoji.example/a.png' });
  const before = Array.from(document.querySelectorAll('.rt-emoji'));
  expect(before).toHaveLength(2);
  field.focus();
  field.setSelectionRange(0, 0);
  await userEvent.keyboard('well ');
  expect(Array.from(document.querySelectorAll('.rt-emoji'))).toEqual(before);
});

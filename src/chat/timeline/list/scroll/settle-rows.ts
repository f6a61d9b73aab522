import { SETTLED } from '../../dom-attributes.ts';

/** Marks the new rows as settled after they have been on the screen for two frames. */
export function settleRows(content: Element): void {
  const fresh = [...content.children].filter((row) => !row.hasAttribute(SETTLED));
  if (fresh.length === 0) return;
  const mark = () => {
    for (const row of fresh) row.setAttribute(SETTLED, '');
  };
  requestAnimationFrame(() => requestAnimationFrame(mark));
}

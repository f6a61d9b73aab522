import { expect, test } from 'vitest';
import { leaveFocusTo, returnFocus } from './focus-return.ts';

test('the focus finds its way past places that are gone and name each other', () => {
  document.body.innerHTML = '<div><section><button>1</button><button>2</button></section></div>';
  const [first, second] = document.querySelectorAll('button') as unknown as [HTMLElement, HTMLElement];
  leaveFocusTo(first, second);
  leaveFocusTo(second, first);
  document.querySelector('section')?.remove();
  returnFocus(first);
  expect(document.activeElement).toBe(document.body);
});

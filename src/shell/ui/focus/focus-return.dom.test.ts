import type { FocusEvent } from 'react';
import { expect, test } from 'vitest';
import { leaveFocusTo, leaveFocusToPage, notePageFocus, returnFocus, takeLostFocus } from './focus-return.ts';

test('returnFocus stops if removed elements name each other as the next focus', () => {
  document.body.innerHTML = '<div><section><button>1</button><button>2</button></section></div>';
  const [first, second] = document.querySelectorAll('button') as unknown as [HTMLElement, HTMLElement];
  leaveFocusTo(first, second);
  leaveFocusTo(second, first);
  document.querySelector('section')?.remove();
  returnFocus(first);
  expect(document.activeElement).toBe(document.body);
});

test.each<[string, boolean, (button: HTMLElement) => void]>([
  ['is removed', true, (button) => button.remove()],
  ['is disabled', true, (button) => button.toggleAttribute('disabled')],
  ['is inert', true, (button) => button.parentElement?.toggleAttribute('inert')],
  ['stays', false, () => {}],
])('a new page takes the focus of a button that %s: %s', (_, takes, leave) => {
  document.body.innerHTML = '<main><section><button>Open</button></section><h1 tabindex="-1">Post</h1></main>';
  const [page, button, heading] = ['main', 'button', 'h1'].map((name) => document.querySelector<HTMLElement>(name)!);
  button!.focus();
  notePageFocus({ currentTarget: page, target: button } as unknown as FocusEvent);
  leave(button!);
  takeLostFocus(heading!);
  expect(document.activeElement === heading).toBe(takes);
});

test('the next view of a dialog takes the focus only if the pressed button is gone', () => {
  document.body.innerHTML =
    '<main><button>Settings</button></main><div role="dialog"><button>Order</button><h3 tabindex="-1">Bill</h3></div>';
  const [page, opener, order, heading] = ['main', 'main button', '[role] button', 'h3'].map((name) =>
    document.querySelector<HTMLElement>(name)!,
  );
  notePageFocus({ currentTarget: page, target: opener } as unknown as FocusEvent);
  order!.focus();
  takeLostFocus(heading!);
  expect(document.activeElement).toBe(order);
  order!.remove();
  takeLostFocus(heading!);
  expect(document.activeElement).toBe(heading);
});

test.each([
  ['outside the page to the page’s last focused element', 'aside button', 'main button'],
  ['in the page to the page’s heading', 'main button', 'h2'],
])('leaveFocusToPage moves the focus from a control %s', (_, ending, next) => {
  document.body.innerHTML =
    '<main><h2 tabindex="-1">Lobby</h2><button>1</button></main><aside><button>2</button></aside>';
  const [page, inPage, end] = ['main', 'main button', ending].map((name) => document.querySelector<HTMLElement>(name)!);
  notePageFocus({ currentTarget: page, target: inPage } as unknown as FocusEvent);
  end!.focus();
  leaveFocusToPage(end!);
  expect(document.activeElement).toBe(document.querySelector(next));
});

import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test } from 'vitest';
import { passFocusOn } from './pass-focus-on.ts';
import { ScrollArea } from '../panes/scroll-area.tsx';

const page = document.body.appendChild(document.createElement('div'));
const root = createRoot(page);
afterEach(() => page.remove());

test('the focus of a removed row moves to the row beside it, and from the last row to the pane', async () => {
  const draw = (...names: string[]) =>
    act(async () =>
      root.render(
        <ScrollArea aria-label="Banned">
          <ul>
            {names.map((name) => (
              <li key={name} ref={passFocusOn}>
                <button type="button">{name}</button>
              </li>
            ))}
          </ul>
        </ScrollArea>,
      ),
    );
  await draw('Ana', 'Ben', 'Cleo');
  page.querySelectorAll('button')[1]!.focus();
  const focused = [];
  for (const left of [['Ana', 'Cleo'], ['Ana'], []]) {
    await draw(...left);
    focused.push(document.activeElement?.localName, document.activeElement?.textContent);
  }
  expect(focused).toEqual(['li', 'Cleo', 'li', 'Ana', 'section', '']);
});

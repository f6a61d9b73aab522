import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test } from 'vitest';
import { returnFocus } from './focus-return.ts';
import { keepFocusInList } from './keep-focus-in-list.ts';

const page = document.body.appendChild(document.createElement('div'));
const root = createRoot(page);
afterEach(() => page.remove());

test('the focus follows a row into another group, and stays beside one that goes, also when a dialog has it meanwhile', async () => {
  const draw = (...groups: string[][]) =>
    act(async () =>
      root.render(
        <div ref={keepFocusInList}>
          {groups.map((names, group) => (
            <ul key={group}>
              {names.map((name) => (
                <li key={name}>
                  <button type="button" aria-label={`Manage ${name}`}>
                    {name}
                  </button>
                </li>
              ))}
            </ul>
          ))}
        </div>,
      ),
    );
  const focused = () => `${document.activeElement?.localName} ${document.activeElement?.textContent}`;
  await draw(['Ana', 'Ben', 'Cleo'], ['Dora']);
  page.querySelectorAll('button')[1]!.focus();
  await draw(['Ana', 'Cleo'], ['Ben', 'Dora']);
  expect(focused()).toBe('button Ben');

  const before = document.activeElement;
  const dialog = document.body.appendChild(document.createElement('button'));
  dialog.focus();
  await draw(['Ana', 'Cleo'], ['Dora', 'Eve']);
  expect(document.activeElement).toBe(dialog);
  dialog.remove();
  returnFocus(before);
  expect(focused()).toBe('li Dora');
  await draw(['Ana', 'Cleo'], ['Eve']);
  expect(focused()).toBe('li Eve');
});

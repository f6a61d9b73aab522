import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterAll, expect, test, vi } from 'vitest';
import { returnFocus } from './focus-return.ts';
import { keepFocusInList } from './keep-focus-in-list.ts';
import { useFocusWhenBack } from './use-focus-when-back.ts';

const page = document.body.appendChild(document.createElement('div'));
const root = createRoot(page);
afterAll(() => page.remove());

/** The part after "#" distinguishes people with the same name. */
const draw = (...groups: string[][]) =>
  act(async () =>
    root.render(
      <div ref={keepFocusInList}>
        {groups.map((names, group) => (
          <ul key={group}>
            {names.map((id) => {
              const [name] = id.split('#');
              return (
                <li key={id}>
                  <button type="button" aria-label={`Manage ${name}`}>
                    {name}
                  </button>
                </li>
              );
            })}
          </ul>
        ))}
      </div>,
    ),
  );
const focused = () => `${document.activeElement?.localName} ${document.activeElement?.textContent}`;

test('the focus follows a row into another group, and moves to the next row if its row is removed', async () => {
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

test('the focus of a removed row does not move to another row with the same name', async () => {
  await draw(['Ben', 'Ana', 'Cleo', 'Ben#2']);
  page.querySelectorAll('button')[3]!.focus();
  await draw(['Ben', 'Ana', 'Cleo']);
  expect(focused()).toBe('li Cleo');
});

test('when a form in a row closes, the focus returns to the row’s button', async () => {
  function Row({ isRenaming }: { readonly isRenaming: boolean }) {
    const button = useFocusWhenBack(isRenaming);
    return (
      <section ref={keepFocusInList}>
        <span aria-hidden>picture</span>
        {isRenaming ? <input aria-label="Name" /> : <p>Rooftop</p>}
        {!isRenaming && <button ref={button}>Actions</button>}
      </section>
    );
  }
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // effects run a moment later, as in the app
  root.render(<Row isRenaming />);
  await vi.waitFor(() => page.querySelector('input')!.focus());
  root.render(<Row isRenaming={false} />);
  await vi.waitFor(() => expect(focused()).toBe('button Actions'));
});

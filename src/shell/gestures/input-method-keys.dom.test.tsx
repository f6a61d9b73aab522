import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { keepInputMethodKeys } from './input-method-keys.ts';

test('Escape cancels an input method’s composition before it clears the search field', () => {
  const release = keepInputMethodKeys();
  function Search() {
    const [value, setValue] = useState('港');
    return <SearchField placeholder="Search" value={value} onChange={setValue} />;
  }
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<Search />));
  const field = place.querySelector('input')!;
  const escape = (keyCode: number) =>
    act(() => {
      const press = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true });
      field.dispatchEvent(Object.defineProperty(press, 'keyCode', { value: keyCode }));
    });
  escape(229);
  expect(field.value).toBe('港');
  escape(27);
  expect(field.value).toBe('');
  act(() => root.unmount());
  release();
});

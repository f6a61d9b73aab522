import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { LineForm } from './line-form.tsx';

test('an unedited LineForm reports the latest initial text on blur, not the one it opened with', () => {
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page);
  const onLeave = vi.fn<(text: string) => void>();
  const show = (initial: string) =>
    act(() =>
      root.render(
        <LineForm
          label="Name"
          initial={initial}
          isBusy={false}
          button={() => null}
          onSubmit={() => {}}
          onCancel={() => {}}
          onLeave={onLeave}
        />,
      ),
    );
  show('tides');
  show('harbour');
  act(() => page.querySelector('input')!.blur());
  expect(onLeave).toHaveBeenCalledExactlyOnceWith('harbour');
  act(() => root.unmount());
  page.remove();
});

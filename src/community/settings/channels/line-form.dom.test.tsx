import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { LineForm } from './line-form.tsx';

test('whoever opens a name and leaves it as it is does not undo what others have made of it meanwhile', () => {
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

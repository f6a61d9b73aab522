import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { Drawer, DrawerContent } from './drawer.tsx';

test('a click in a drawer does not click the component that contains the drawer', async () => {
  const [onMessage, onCopy] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const screen = await render(
    <div role="presentation" onClick={onMessage}>
      <Drawer open>
        <DrawerContent title="Message actions">
          <button type="button" onClick={onCopy}>
            Copy
          </button>
        </DrawerContent>
      </Drawer>
    </div>,
  );
  await screen.getByRole('button', { name: 'Copy' }).click();
  expect([onCopy.mock.calls.length, onMessage.mock.calls.length]).toEqual([1, 0]);
});
